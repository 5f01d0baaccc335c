#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <gtest/gtest.h>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "encode/film.h"
#include "encode/newer/settings/h264_properties.h"
#include "encode/newer/settings/hevc_properties.h"
#include "simulator/gpu/engines/packet_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/property_encoder.h"
#include "support/strict_h264.h"
#include "support/strict_hevc.h"

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on.

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for. `gpu.RunNext()` runs the oldest waiting work.

namespace mmd::rough_sessions_test {
namespace {

using encode_test::kHeight;
using encode_test::kWidth;
using sim::PropertyEncoder;
using H264 = H264Property;
using Hevc102 = Hevc102Property;
using Hevc106 = Hevc106Property;

/// An encoder, and the ids of the properties that cause difficult situations; 0 if it lacks a property.
struct Encoder {
    const char* name;
    PropertyEncoder::Interface interface;
    sim::Chip chip;
    uint32_t width, height, input, type, layers, activeLayers, refreshMode, refreshPeriod;
    uint32_t keyPeriod, rate;
    uint32_t outputsPerPicture = 0;  ///< greatest number of outputs in which a picture comes
    uint32_t references = 0, bPictures = 0, codesFields = 0, isBottom = 0;
    // Further surfaces of a picture: the engine writes the reconstructed picture, reads a second picture and
    // a buffer, reads a map of quantisers if the mode isn't 0, and writes a buffer if that is switched on.
    uint32_t written = 0, read = 0, readBuffer = 0, mapMode = 0, map = 0;
    uint32_t writesBuffer = 0, writtenBuffer = 0;
};

/// The properties that all interfaces have.
template <class Property>
constexpr Encoder Basics(const char* name, sim::Chip chip, PropertyEncoder::Interface interface) {
    return {.name = name,
            .interface = interface,
            .chip = chip,
            .width = Property::kWidth,
            .height = Property::kHeight,
            .input = Property::kInputPicture,
            .type = Property::kPictureTypeRequest,
            .layers = Property::kTemporalLayerCount,
            .activeLayers = Property::kActiveTemporalLayers,
            .refreshMode = Property::kRefreshMode,
            .refreshPeriod = Property::kRefreshPeriod,
            .keyPeriod = Property::kKeyPeriod,
            .rate = Property::kFrameRateNumerator,
            .written = Property::kReconstructed};
}
/// The properties of interfaces whose encode engine can read and write further surfaces.
template <class Property>
constexpr Encoder OnEngine(const char* name, sim::Chip chip, PropertyEncoder::Interface interface) {
    Encoder encoder = Basics<Property>(name, chip, interface);
    encoder.outputsPerPicture = Property::kOutputsPerPicture;
    encoder.read = Property::kReadPicture;
    encoder.readBuffer = Property::kReadBuffer;
    encoder.mapMode = Property::kQpMapMode;
    encoder.map = Property::kQpMapBuffer;
    encoder.writesBuffer = Property::kWritesBuffer;
    encoder.writtenBuffer = Property::kWrittenBuffer;
    return encoder;
}
constexpr Encoder H264On(const char* name, sim::Chip chip) {
    Encoder encoder = OnEngine<H264>(name, chip, PropertyEncoder::Interface::H264);
    encoder.references = H264::kNumRefFrames;
    encoder.bPictures = H264::kBPictureCount;
    encoder.codesFields = H264::kFieldCoding;
    encoder.isBottom = H264::kIsBottomField;
    return encoder;
}
constexpr Encoder HevcOn(const char* name, sim::Chip chip) {
    return OnEngine<Hevc102>(name, chip, PropertyEncoder::Interface::Hevc);
}
constexpr Encoder DecodeEngineOn(const char* name, sim::Chip chip) {
    Encoder encoder = Basics<Hevc106>(name, chip, PropertyEncoder::Interface::DecodeEngineHevc);
    encoder.rate = Hevc106::kTargetBitrate;  // the frame rate can't change while the session runs
    return encoder;
}

const Encoder kEncoders[] = {
    H264On("H.264, first engine", sim::kChip142),
    H264On("H.264, second engine", sim::kChip143),
    H264On("H.264, third engine", sim::kChip146),
    HevcOn("HEVC, first engine", sim::kChip142),
    HevcOn("HEVC, second engine", sim::kChip143),
    HevcOn("HEVC, third engine", sim::kChip146),
    HevcOn("HEVC, decode engine", sim::kChip141),
    DecodeEngineOn("HEVC, decode engine's own interface", sim::kChip141),
};

/// An application that fetches its outputs irregularly, on an engine with random delays. `Up(n)` is a random
/// number from 0 to n, and `Chance(p)` is true in p percent of its calls.
template <typename Device>
class Session : encode_test::Dice {
public:
    Session(const Encoder& encoder, sim::Testbed& bed, Device& device, sim::PacketEncodeEngine& engine,
            uint32_t seed)
        : Dice(seed), ids_(encoder), bed_(bed), device_(device), encoder_(device, encoder.interface) {
        isH264_ = encoder.interface == PropertyEncoder::Interface::H264;
        codesFields_ = encoder.codesFields != 0 && seed % 3 == 2;
        // The engine leaves out each nth picture, and reports others in several parts.
        manner_ = {.sparesEach = Chance(50) && !codesFields_ ? 2 + Up(5) : 0, .mostReports = 1 + Up(3)};
        engine.SetManner(manner_);
        pictures_.resize(kSurfaces);
        for (auto& [surface, isFree] : pictures_) surface = Create(sim::kNv12);
        map_ = Create(sim::kArgb8888);
        buffer_ = Create(sim::kBytes);
        read_ = Create(sim::kNv12);
    }
    ~Session() {
        for (const sim::SurfaceHandle surface : surfaces_) device_.DestroySurface(surface);
    }

    /// Encodes so many pictures, and expects each of them once, in order and decodable.
    void Run(uint32_t pictures) {
        Start();
        for (uint32_t i = 0; i < pictures && !testing::Test::HasFailure(); ++i) {
            // The GPU stops, runs one submission, or continues.
            if (Chance(15)) bed_.gpu.Hold();
            if (Chance(20)) bed_.gpu.RunNext();
            if (Chance(15)) bed_.gpu.Release();
            Encode(i);
            if (Chance(60)) Collect();
        }
        bed_.gpu.Release();
        Collect();
        ExpectAllPictures();
        EXPECT_EQ(encoder_.SetState(PropertyEncoder::kIdle), 0u);
    }

private:
    static constexpr size_t kSurfaces = 40;  // of the application's pictures

    /// A picture that the encoder has accepted.
    struct Expected {
        uint32_t number = 0;
        size_t surface = 0;
        sim::Frame frame;
        bool hasData = false;  ///< the engine hasn't left it out
        bool isOut = false;    ///< its last output was fetched
    };

    sim::SurfaceHandle Create(uint32_t format) {
        surfaces_.push_back(device_.CreateSurface({.width = kWidth, .height = kHeight, .format = format}));
        return surfaces_.back();
    }
    /// Chooses random settings, and starts the session.
    void Start() {
        const auto set = [this](uint32_t property, uint64_t value) {
            if (property == 0) return;  // this interface lacks it
            EXPECT_EQ(encoder_.Set(property, value), 0u) << property << " to " << value;
        };
        set(ids_.width, kWidth);
        set(ids_.height, codesFields_ ? kHeight / 2 : kHeight);
        if (codesFields_) {
            set(ids_.codesFields, 1);
        } else {
            const uint32_t layers = Chance(50) ? 1 : 1 + Up(3);
            set(ids_.references, 4);  // as many as four layers need
            set(ids_.layers, layers);
            set(ids_.activeLayers, 1 + Up(layers - 1));
            if (Chance(30)) {
                set(ids_.refreshMode, 1 + Up(1));  // intra refresh once per key period, or always
                set(ids_.refreshPeriod, 1 + Up(7));
            }
        }
        set(ids_.keyPeriod, Chance(50) ? 0 : 1 + Up(12));
        // Some engines allow only one output for each picture, or no B pictures. They refuse other values,
        // and the session must work all the same.
        if (ids_.outputsPerPicture != 0) encoder_.Set(ids_.outputsPerPicture, 1 + Up(3));
        if (ids_.bPictures != 0) encoder_.Set(ids_.bPictures, Chance(50) ? 0 : Up(20));
        ASSERT_EQ(encoder_.SetState(PropertyEncoder::kRunning), 0u);
    }
    /// Sets the further surfaces of the next picture, or none.
    void ChooseSurfaces() {
        const auto give = [this](uint32_t property, sim::SurfaceHandle surface, uint32_t percent) {
            if (property == 0) return;
            encoder_.SetSurface(property, Chance(percent) ? surface : sim::SurfaceHandle{});
        };
        if (written_.resource != 0 && Chance(20)) {
            // The surface is released while the engine may still have to write it.
            encoder_.SetSurface(ids_.written, {});
            std::erase_if(surfaces_,
                          [this](const auto& surface) { return surface.resource == written_.resource; });
            device_.DestroySurface(written_);
            written_ = {};
        }
        if (written_.resource == 0 && ids_.written != 0) written_ = Create(sim::kNv12);
        // The property, its surface, and the percentage of pictures that have it.
        give(ids_.written, written_, 60);
        give(ids_.read, read_, 20);
        give(ids_.readBuffer, buffer_, 20);
        give(ids_.map, map_, 100);
        give(ids_.writtenBuffer, buffer_, 100);
        if (ids_.mapMode != 0) encoder_.Set(ids_.mapMode, Up(1));
        if (ids_.writesBuffer != 0) encoder_.Set(ids_.writesBuffer, Up(1));
    }
    /// Encodes the next picture, on a surface whose last picture has been output.
    void Encode(uint32_t index) {
        const auto free = std::ranges::find(pictures_, true, &Picture::isFree);
        // If all surfaces are in use, fetch outputs instead, and skip this picture.
        if (free == pictures_.end()) return bed_.gpu.Release(), Collect();
        ChooseSurfaces();
        encoder_.Set(ids_.type, Chance(90) ? 0 : Up(3));  // automatic, key, intra or predicted picture
        if (Chance(10)) encoder_.Set(ids_.rate, 1 + Up(60));
        if (ids_.isBottom != 0) encoder_.Set(ids_.isBottom, codesFields_ && index % 2 != 0);
        const sim::Frame frame = encode_test::DrawPicture(index);
        sim::DrawFrame(device_.View(free->surface), frame);
        encoder_.SetSurface(ids_.input, free->surface);
        uint32_t number = 0;
        uint32_t status = encoder_.Encode(&number);
        if (status == PropertyEncoder::kBusy) {  // until the application has fetched outputs
            bed_.gpu.Release();
            Collect();
            status = encoder_.Encode(&number);
        }
        ASSERT_EQ(status, 0u) << "picture " << index;
        ASSERT_TRUE(expected_.empty() || number > expected_.back().number);
        free->isFree = false;
        expected_.push_back({number, static_cast<size_t>(free - pictures_.begin()), frame});
    }
    /// Fetches the outputs that are ready. They must come in the order of the pictures.
    void Collect() {
        while (auto output = encoder_.Poll()) {
            const auto next = std::ranges::find(expected_, false, &Expected::isOut);
            ASSERT_NE(next, expected_.end()) << "an output that belongs to no accepted picture";
            ASSERT_EQ(output->picture, next->number);
            next->hasData |= !output->data.empty();
            next->isOut = output->isLast;
            if (output->isLast) pictures_[next->surface].isFree = true;
            stream_.insert(stream_.end(), output->data.begin(), output->data.end());
        }
    }
    /// Expects an output for each picture, a valid stream, and decoded pictures that equal the input.
    void ExpectAllPictures() {
        size_t leftOut = 0;
        for (const Expected& picture : expected_) {
            ASSERT_TRUE(picture.isOut) << "picture " << picture.number << " has no output";
            leftOut += !picture.hasData;
        }
        EXPECT_TRUE(leftOut == 0 || manner_.sparesEach != 0);
        const strict::Faults faults =
            isH264_ ? strict::h264::Read(stream_).faults : strict::hevc::Read(stream_).faults;
        for (const std::string& fault : faults) ADD_FAILURE() << fault;
        if (codesFields_) return;  // no available decoder shows single fields

        // Where the engine has left a picture out, it may repeat an earlier one.
        const std::vector<sim::Frame> shown = isH264_ ? sim::DecodeH264(stream_) : sim::DecodeHevc(stream_);
        ASSERT_EQ(shown.size(), expected_.size() - leftOut);
        auto frame = shown.begin();
        for (size_t i = 0; i < expected_.size(); ++i) {
            if (!expected_[i].hasData) continue;
            // Whether this is one of the pictures that the engine leaves out, or replaces by their reference.
            const bool maySpare = manner_.sparesEach != 0 && (i + 1) % manner_.sparesEach == 0;
            const auto begin =
                maySpare ? expected_.begin() : expected_.begin() + static_cast<std::ptrdiff_t>(i);
            const auto end = expected_.begin() + static_cast<std::ptrdiff_t>(i) + 1;
            EXPECT_NE(std::find_if(begin, end, [&](const Expected& own) { return own.frame == *frame; }), end)
                << "picture " << i << " differs from the input";
            ++frame;
        }
    }

    struct Picture {
        sim::SurfaceHandle surface;
        bool isFree = true;
    };

    const Encoder& ids_;
    sim::Testbed& bed_;
    Device& device_;
    PropertyEncoder encoder_;
    bool isH264_ = false, codesFields_ = false;
    sim::PacketEncodeEngine::Manner manner_;
    std::vector<sim::SurfaceHandle> surfaces_;
    std::vector<Picture> pictures_;
    sim::SurfaceHandle written_{}, read_{}, map_{}, buffer_{};
    std::vector<Expected> expected_;
    sim::ByteList stream_;
};

/// Runs random sessions of all encoders on devices that `open` returns.
template <typename Device>
void RunSessions(Device& (*open)(sim::Testbed& bed)) {
    const auto [first, end] = encode_test::RandomSeeds(3);
    for (const Encoder& encoder : kEncoders) {
        SCOPED_TRACE(encoder.name);
        sim::Testbed bed({.chip = encoder.chip, .settings = {{"HevcEncEnable", "1"}}});
        auto& engine = encode_test::ReplaceEngine<sim::PacketEncodeEngine>(bed);
        Device& device = open(bed);
        for (uint32_t seed = first; seed < end && !testing::Test::HasFailure(); ++seed) {
            SCOPED_TRACE(testing::Message() << "seed " << seed);
            Session<Device>(encoder, bed, device, engine, seed).Run(24);
        }
    }
}

/// The GPU is late, the application fetches outputs irregularly, and pictures have further surfaces. Each
/// picture must be returned once and in order, and the stream must be decodable.
TEST(EncodersWithRandomDelays, LoseNoPictureOnDirect3D9) {
    RunSessions<sim::Dx9Device>([](sim::Testbed& bed) -> sim::Dx9Device& { return bed.OpenDx9(); });
}
TEST(EncodersWithRandomDelays, LoseNoPictureOnDirect3D11) {
    RunSessions<sim::Dx11Device>([](sim::Testbed& bed) -> sim::Dx11Device& { return bed.OpenDx11(); });
}

}  // namespace
}  // namespace mmd::rough_sessions_test
