#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "gpu/video_surface.h"
#include "mmd/composition_records.h"
#include "mmd/surface_query.h"
#include "module/process_state.h"
#include "platform/clock.h"
#include "simulator/gpu/engines/decode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_encoder.h"
#include "support/composing_application.h"
#include "support/families.h"
#include "support/main_film.h"
#include "support/small_applications.h"

// The engines of a GPU work in parallel. Whichever of them is late, applications must see and record the same
// pictures.

namespace mmd::side_by_side_test {
namespace {

using encode_test::kHeight;
using encode_test::kWidth;
using encode_test::PropertyFilm;
using sim::Engine;

constexpr std::array kLevels{40, 90, 140, 190};  ///< luma of the grey pictures
constexpr int kPictures = 5;
constexpr sim::SurfaceDescription kWindow{.width = kWidth, .height = kHeight, .format = sim::kArgb8888};

using Codec = const PropertyFilm::Codec*;  ///< null: the encoder without properties
constexpr Codec kCodecs[] = {nullptr, &encode_test::kCodecs[0], &encode_test::kCodecs[1]};

/// What an application saw: the brightness of each grey picture, or a hash of all pixels.
using Seen = std::vector<uint64_t>;

constexpr HostRect kAll{0, 0, kWidth, kHeight};

template <typename Device>
sim::SurfaceHandle MakePicture(Device& device, int level) {
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight});
    sim::Fill(device.View(picture), kAll, 0x8080u | static_cast<uint32_t>(level) << 16);
    return picture;
}

constexpr sim::SurfaceDescription kText{.width = 64, .height = 16, .format = sim::kArgb8888};
constexpr HostRect kTextPlace{0, 0, 64, 16};

/// A translucent graphics layer.
template <typename Device>
sim::SurfaceHandle MakeText(Device& device) {
    const sim::SurfaceHandle text = device.CreateSurface(kText);
    sim::Fill(device.View(text), kTextPlace, 0x80C0A040);
    return text;
}

/// Composes a video and a graphics layer in a window, on Direct3D 9.
class ComposedWindow {
public:
    ComposedWindow(sim::Dx9Device& device, const sim::SurfaceDescription& window)
        : surface_(device.CreateSurface(window)), text_(MakeText(device)), app_(device) {
        EXPECT_TRUE(app_.Open());
    }
    void Show(sim::SurfaceHandle picture) {
        CompositionStreams streams{.count = 2};
        auto& [film, text] = *reinterpret_cast<std::array<CompositionStream, 2>*>(streams.views[0].data());
        film.surface = text.surface = 1;  // both are in the list that `Show` passes
        film.source = film.destination = {0, 0, kWidth, kHeight};
        text.source = text.destination = {0, 0, kText.width, kText.height};
        text.kind = CompositionStream::kPlane;
        text.flags = CompositionStream::kHasAlpha;
        EXPECT_TRUE(app_.Show(surface_, {0, 0, kWidth, kHeight}, streams, {picture, text_}));
    }
    sim::SurfaceHandle Surface() const { return surface_; }

private:
    const sim::SurfaceHandle surface_, text_;
    ComposingApplication app_;
};

/// The same on Direct3D 11.
class ComposedOutput {
public:
    ComposedOutput(sim::Dx11Device& device, const sim::SurfaceDescription& window)
        : surface_(device.CreateSurface(window)),
          composer_(device, {.inputWidth = window.width, .inputHeight = window.height}),
          output_(composer_.Output(surface_)),
          text_(composer_.Input(MakeText(device))) {
        // The graphics layer is stream 1.
        composer_.Set(&DxxFunctionTable::SetDestinationRect, 1, /*isOn=*/1, &kTextPlace);
    }
    void Show(sim::SurfaceHandle picture) {
        EXPECT_EQ(composer_.Blit(output_, {composer_.Input(picture), text_}), 0u);
    }
    sim::SurfaceHandle Surface() const { return surface_; }

private:
    const sim::SurfaceHandle surface_;
    sim::StreamComposer composer_;
    const Ticket *const output_, *const text_;
};

/// Records with any of the encoders: the first one, or one that is configured by properties.
class Recorder {
public:
    template <typename Device>
    Recorder(Device& device, Codec codec) {
        if (codec)
            UseProperties(std::make_shared<PropertyFilm>(device, *codec), *codec);
        else
            UseFirst(std::make_shared<sim::VideoEncoder>(
                device, sim::VideoEncoder::Properties{.width = kWidth, .height = kHeight}));
    }

    explicit operator bool() const { return isThere_; }
    /// Encodes a picture. If `givenBack` is set, the encoder writes the reconstructed picture there, as
    /// decoders will show it.
    bool Add(sim::SurfaceHandle picture, sim::SurfaceHandle givenBack = {}) {
        const bool isAccepted = encode_(picture, givenBack) == 0;
        added_ += isAccepted;
        return isAccepted;
    }
    /// Waits for the encoder, decodes the stream, and returns what is seen of its pictures.
    Seen Await() {
        std::vector<sim::Frame> frames;
        size_t decoded = 0;  // bytes
        platform::WaitUntil(
            [&] {
                // Decode only when the stream has grown.
                const sim::ByteList& stream = collect_();
                if (stream.size() != std::exchange(decoded, stream.size())) frames = decode_(stream);
                return frames.size() >= added_;
            },
            std::chrono::seconds(20));
        Seen seen;
        // A luma sample halfway down each picture.
        for (const sim::Frame& frame : frames) seen.push_back(frame.planes[0][frame.planes[0].size() / 2]);
        return seen;
    }

private:
    /// Sets the functions below for the encoder without properties.
    void UseFirst(const std::shared_ptr<sim::VideoEncoder>& encoder) {
        isThere_ = bool(*encoder);
        encode_ = [encoder](sim::SurfaceHandle picture, sim::SurfaceHandle givenBack) {
            return encoder->Encode(picture, {.reconstructed = givenBack});
        };
        collect_ = [this, encoder]() -> const sim::ByteList& {
            for (const auto& output : encoder->Take())
                stream_.insert(stream_.end(), output.data.begin(), output.data.end());
            return stream_;
        };
    }
    /// The same for an encoder that is configured by properties.
    void UseProperties(const std::shared_ptr<PropertyFilm>& film, const PropertyFilm::Codec& codec) {
        isThere_ = bool(film->encoder);
        if (isThere_) film->encoder.SetState(sim::PropertyEncoder::kRunning);
        const bool isH264 = codec.interface == encode_test::Interface::H264;
        const uint32_t back = isH264 ? uint32_t{encode_test::H264::kReconstructed}
                                     : uint32_t{encode_test::Hevc102::kReconstructed};
        encode_ = [film, input = codec.input, back](sim::SurfaceHandle picture,
                                                    sim::SurfaceHandle givenBack) {
            film->encoder.SetSurface(input, picture);
            if (givenBack) film->encoder.SetSurface(back, givenBack);
            return film->encoder.Encode();
        };
        collect_ = [film]() -> const sim::ByteList& {
            film->Collect();
            return film->stream;
        };
        decode_ = codec.decode;
    }

    bool isThere_ = false;
    size_t added_ = 0;
    sim::ByteList stream_;
    std::function<uint32_t(sim::SurfaceHandle, sim::SurfaceHandle)> encode_;
    std::function<const sim::ByteList&()> collect_;  ///< the whole stream
    std::vector<sim::Frame> (*decode_)(sim::ByteView stream) = sim::DecodeH264;
};

template <typename Device>
std::vector<sim::SurfaceHandle> MakePictures(Device& device) {
    std::vector<sim::SurfaceHandle> pictures;
    for (const int level : kLevels) pictures.push_back(MakePicture(device, level));
    return pictures;
}

// Each function is an application, and returns what it saw; nothing if the GPU has no such encoder.

/// Records a window, which shows the next picture as soon as the encoder has accepted the last one.
template <typename Window, uint32_t kFormat, typename Device>
Seen RecordWindow(Device& device, Codec codec) {
    Recorder recorder(device, codec);
    if (!recorder) return {};
    Window window(device, {.width = kWidth, .height = kHeight, .format = kFormat});
    for (const sim::SurfaceHandle picture : MakePictures(device)) {
        window.Show(picture);
        EXPECT_TRUE(recorder.Add(window.Surface()));
    }
    return recorder.Await();
}

/// Shows pictures with a graphics layer over each.
template <typename Window, uint32_t kFormat, typename Device>
Seen ShowTexts(Device& device, Codec) {
    Window window(device, {.width = kWidth, .height = kHeight, .format = kFormat});
    Seen seen;
    for (const sim::SurfaceHandle picture : MakePictures(device)) {
        window.Show(picture);
        seen.push_back(HashOf(device.View(window.Surface())));
    }
    return seen;
}

/// Shows the reconstructed pictures of the encoder, which all go into the same surface.
template <typename Device>
Seen ShowCodedPictures(Device& device, Codec codec) {
    Recorder recorder(device, codec);
    if (!recorder) return {};
    const sim::SurfaceHandle back = MakePicture(device, 16);
    std::vector<VideoWindow> windows;
    for (const sim::SurfaceHandle picture : MakePictures(device)) {
        EXPECT_TRUE(recorder.Add(picture, back));
        recorder.Await();  // until the picture is in `back`
        windows.emplace_back(device, kWindow).Show(back);
    }
    Seen seen;
    for (const VideoWindow& window : windows) {
        // Any pixel will do, as pictures are grey. From RGB back to luma in studio range.
        const int shown = std::to_integer<int>(device.View(window.Surface()).Row(0, 9)[9]);
        seen.push_back(static_cast<uint64_t>(std::lround(16 + shown * 219 / 255.0)));
    }
    return seen;
}

/// Plays a video, if this GPU decodes its codec.
template <const sim::Clip& (*kFilm)(), typename Device>
Seen Watch(Device& device, Codec) {
    return sim::IsOffered(device, kFilm().stream) ? PlayAndHash(device, kFilm()) : Seen{};
}

/// Decodes a video, and encodes each picture as soon as its decoding was requested.
template <const sim::Clip& (*kFilm)(), typename Device>
Seen Transcode(Device& device, Codec codec) {
    Recorder recorder(device, codec);
    if (!recorder || !sim::IsOffered(device, kFilm().stream)) return {};
    sim::ClipPlayer player(device, kFilm());
    for (int i = 0; i < kPictures && player.HasNext(); ++i) {
        const sim::SurfaceHandle target = player.NextTarget();
        EXPECT_EQ(player.DecodeNext(), 0u);
        EXPECT_TRUE(recorder.Add(target));
    }
    return recorder.Await();
}

struct Application {
    const char* name;
    Seen (*onDx9)(sim::Dx9Device&, Codec);
    Seen (*onDx11)(sim::Dx11Device&, Codec);
    bool isGrey, decodes, encodes;  ///< isGrey: returns the brightness of pictures that are grey
    uint32_t family = 110;          ///< the first GPU family that supports it
    bool wantsRows = false;         ///< needs linear surfaces, as encoders write nothing into tiled ones
};
// Name, functions for Direct3D 9 and 11, isGrey, decodes, encodes, and where needed family and wantsRows.
constexpr Application kApplications[] = {
    {"recorded RGB window", RecordWindow<VideoWindow, sim::kArgb8888>,
     RecordWindow<VideoWindow, sim::kArgb8888>, true, false, true},
    {"recorded NV12 window", RecordWindow<VideoWindow, sim::kNv12>, RecordWindow<VideoWindow, sim::kNv12>,
     true, false, true},
    {"recorded composition", RecordWindow<ComposedWindow, sim::kNv12>,
     RecordWindow<ComposedOutput, sim::kNv12>, true, false, true},
    {"graphics layer over video", ShowTexts<ComposedWindow, sim::kArgb8888>,
     ShowTexts<ComposedOutput, sim::kArgb8888>, false, false, false},
    {"graphics layer over video, on NV12", ShowTexts<ComposedWindow, sim::kNv12>,
     ShowTexts<ComposedOutput, sim::kNv12>, false, false, false},
    {"reconstructed pictures of the encoder", ShowCodedPictures, ShowCodedPictures, true, false, true, 110,
     true},
    {"transcoded H.264 video", Transcode<MainClip>, Transcode<MainClip>, false, true, true},
    {"transcoded JPEG pictures", Transcode<JpegClip420>, Transcode<JpegClip420>, false, true, true, 130},
    {"H.264 video", Watch<MainClip>, Watch<MainClip>, false, true, false},
    {"JPEG pictures", Watch<JpegClip420>, Watch<JpegClip420>, false, true, false, 130},
    {"JPEG pictures of full height", Watch<JpegClip422>, Watch<JpegClip422>, false, true, false, 130},
};

/// Runs an application on a GPU whose engines in `late` are delayed.
std::vector<Seen> Use(const Application& application, const sim::Chip& chip, const std::set<Engine>& late,
                      bool isInTiles = false) {
    sim::Testbed bed({.chip = chip, .tilesPictures = isInTiles});
    bed.gpu.Delay(late, std::chrono::milliseconds{1});
    std::vector<Seen> seen;
    for (const Codec codec : application.encodes ? std::span(kCodecs) : std::span(kCodecs).first(1)) {
        seen.push_back(application.onDx9(bed.OpenDx9(), codec));
        seen.push_back(application.onDx11(bed.OpenDx11(), codec));
    }
    return seen;
}

class ParallelGpuEngines : public testing::TestWithParam<sim::Chip> {};

TEST_P(ParallelGpuEngines, GiveTheSamePicturesWhicheverOneIsSlow) {
    const sim::Chip& chip = GetParam();
    for (const Application& application : kApplications) {
        if (chip.family < application.family) continue;
        SCOPED_TRACE(application.name);
        // First without a slow engine. Grey pictures must come out with their own brightness.
        const std::vector<Seen> expected = Use(application, chip, {});
        EXPECT_TRUE(std::ranges::any_of(expected, [](const Seen& seen) { return !seen.empty(); }));
        for (const Seen& seen : expected) {
            if (!application.isGrey || seen.empty()) continue;
            ASSERT_EQ(seen.size(), kLevels.size());
            // Coding and conversion to RGB round luma, by up to 3.
            for (size_t i = 0; i < seen.size(); ++i) EXPECT_NEAR(static_cast<double>(seen[i]), kLevels[i], 3);
        }
        // Then each engine that the application uses is slow in turn.
        std::vector<std::pair<const char*, std::set<Engine>>> cases{{"graphics", {Engine::Graphics}}};
        if (application.decodes) cases.push_back({"the decoder", {Engine::Decode, Engine::Jpeg}});
        if (application.encodes) cases.push_back({"the encoder", {Engine::Packets}});
        for (const auto& [who, late] : cases)
            EXPECT_EQ(Use(application, chip, late), expected) << who << " is slow";
        if (application.wantsRows) continue;
        const auto& [who, late] = cases[chip.family % cases.size()];  // another case for each GPU is enough
        EXPECT_EQ(Use(application, chip, late, /*isInTiles=*/true), expected)
            << who << " is slow, with tiled surfaces";
    }
}
INSTANTIATE_TEST_SUITE_P(Families, ParallelGpuEngines, testing::ValuesIn(ChipsForWholeVideos()),
                         [](const auto& family) { return std::to_string(family.param.family); });

/// The graphics engine converts decoded JPEG pictures to the target's format, and the encoder must wait for
/// that.
TEST(ParallelGpuEnginesOnDirect3d11, EncodeJpegPicturesOnlyAfterTheirConversion) {
    sim::Clip film = JpegClip422();
    film.stream.format = sim::kNv12;  // but the pictures are coded in 4:2:2
    // The encoded luma, first with engines at full speed, then with late graphics.
    std::vector<std::vector<uint16_t>> seen;
    for (const std::set<Engine>& late : {std::set<Engine>{}, {Engine::Graphics}}) {
        sim::Testbed bed({.chip = sim::kChip130});
        bed.gpu.Delay(late);
        sim::Dx11Device& device = bed.OpenDx11();
        sim::ClipPlayer player(device, film);
        sim::VideoEncoder encoder(device,
                                  {.width = film.pictures[0].width, .height = film.pictures[0].height});
        const sim::SurfaceHandle target = player.NextTarget();
        ASSERT_EQ(player.DecodeNext(), 0u);
        ASSERT_EQ(encoder.Encode(target), 0u);
        sim::ByteList stream;
        platform::WaitUntil(
            [&] {
                encoder.Collect(stream);
                return !stream.empty();
            },
            std::chrono::seconds(20));
        const std::vector<sim::Frame> frames = sim::DecodeH264(stream);
        ASSERT_EQ(frames.size(), 1u);
        seen.push_back(frames[0].planes[0]);
    }
    EXPECT_TRUE(seen[0] == seen[1]);
}

/// An application locks a picture while the decoder may still be at work. It must get the finished picture.
TEST(ParallelGpuEnginesOnDirect3d11, LetTheCpuReadPicturesOnlyAfterDecoding) {
    // The locked pixels, first with engines at full speed, then with a late decoder.
    std::vector<std::vector<std::byte>> seen;
    for (const std::set<Engine>& late : {std::set<Engine>{}, {Engine::Decode}}) {
        sim::Testbed bed;
        sim::Dx11Device& device = bed.OpenDx11();
        sim::ClipPlayer player(device, MainClip());
        const sim::SurfaceHandle target = player.NextTarget();
        const uint32_t rows = player.Next().height;
        bed.gpu.Delay(late);
        ASSERT_EQ(player.DecodeNext(), 0u);
        const DxxLockArguments lock{.resource = *device.PlaceOf(target.resource)};
        DxxLockedMemory memory;
        ASSERT_EQ(device.Call(&DxxFunctionTable::LockResource, &lock, &memory), 0u);
        const auto* const first = static_cast<const std::byte*>(memory.data);
        seen.emplace_back(first, first + size_t{rows} * memory.pitch);
        EXPECT_EQ(device.Call(&DxxFunctionTable::UnlockResource, &lock), 0u);
    }
    EXPECT_TRUE(seen[0] == seen[1]);
}

/// After a video was decoded into a surface, the library keeps a CPU-readable copy of it. The copy must be
/// renewed when an encoder writes another picture into the surface.
TEST(CpuReadableCopies, AreRenewedAfterEachReconstructedPicture) {
    for (const Codec codec : kCodecs) {
        sim::Testbed bed({.chip = sim::kChip130});
        sim::Dx9Device& device = bed.OpenDx9();
        Recorder recorder(device, codec);
        if (!recorder) continue;
        const sim::SurfaceHandle back = MakePicture(device, 16);
        const Ticket ticket = device.Facts(back).library;
        Find<VideoSurface>(ticket)->SetNeedsCpuCopy(true);  // as after decoding
        for (const int level : kLevels) {
            EXPECT_TRUE(recorder.Add(MakePicture(device, level), back));
            recorder.Await();
            // A read-only lock returns the copy.
            HostLockArguments lock{.flags = HostLockArguments::kReadOnly};
            ASSERT_EQ(bed.Entries().LockSurface(device.Library(), ticket, &lock), 0u);
            // The first luma sample. Coding may change it a little.
            EXPECT_NEAR(std::to_integer<int>(*static_cast<const std::byte*>(lock.data)), level, 3);
            EXPECT_EQ(bed.Entries().UnlockSurface(device.Library(), ticket, &lock), 0u);
        }
    }
}

/// A picture without data is black. The library draws it itself if the host doesn't know the target's tiling,
/// and has to wait for the decoder's earlier pictures.
TEST(TiledDecodeTargets, WithoutPictureDataAreBlackEvenIfTheDecoderIsSlow) {
    std::vector<uint64_t> seen;
    for (const std::set<Engine>& late : {std::set<Engine>{}, {Engine::Decode}}) {
        // The setting lets the library choose tiles for the target.
        sim::Testbed bed({.chip = sim::kChip130, .settings = {{"HWWim_OverrideTiling", "1"}}});
        // The simulated GPU takes "tiles" that lie as in a linear surface, so that the test can read them.
        bed.gpu.GetMemory().SetTiles(
            [](uint64_t, uint32_t x, uint32_t y, uint32_t pitch) { return uint64_t{y} * pitch + x; });
        auto engine = std::make_unique<sim::DecodeEngine>();
        engine->SetTileAddress([](const sim::TiledPlane& plane, uint32_t x, uint32_t y) {
            return uint64_t{y} * plane.pitch + x;
        });
        bed.gpu.SetEngine(Engine::Decode, std::move(engine));
        bed.gpu.Delay(late);
        sim::Dx11Device& device = bed.OpenDx11();
        sim::ClipPlayer player(device, MainClip());
        const sim::SurfaceHandle target = player.NextTarget();
        const sim::PictureBuffers& whole = player.Next().buffers;
        // Decode a whole picture, and then one into the same surface that lacks its last buffer, the
        // bitstream.
        EXPECT_EQ(player.Decoder().Decode(target, whole), 0u);
        EXPECT_EQ(player.Decoder().Decode(target, sim::PictureBuffers(whole.begin(), whole.end() - 1)), 0u);
        seen.push_back(HashOf(device.View(target)));
    }
    EXPECT_EQ(seen[0], seen[1]);
}

/// The host refuses to order the encoder's work after the work that draws the picture. The encoder then
/// either refuses the picture, or still gets the finished one.
TEST(RefusedSynchronisation, NeverMakesEncodersReadUnfinishedPictures) {
    for (const Codec codec : kCodecs) {
        sim::Testbed bed({.chip = sim::kChip143});
        bed.gpu.Delay({Engine::Graphics});
        sim::Dx9Device& device = bed.OpenDx9();
        Recorder recorder(device, codec);
        const VideoWindow window(device, {.width = kWidth, .height = kHeight, .format = sim::kNv12});
        const std::vector<sim::SurfaceHandle> pictures = MakePictures(device);
        bed.faults.Fail(sim::Callback::CreateObject);  // a synchronisation object
        Seen expected;
        for (size_t i = 0; i < pictures.size(); ++i) {
            window.Show(pictures[i]);
            if (recorder.Add(window.Surface())) expected.push_back(static_cast<uint64_t>(kLevels[i]));
        }
        EXPECT_GE(expected.size(), kLevels.size() - 1);  // only one call fails
        EXPECT_FALSE(bed.faults.TakeFailure(sim::Callback::CreateObject)) << "the failure was used up";
        EXPECT_EQ(recorder.Await(), expected);
    }
}

/// Shows a picture while it's still being decoded. The host refuses one `request`, by which the library
/// orders the engines' work, after `after` others; none if `after` is negative.
template <typename Device>
uint64_t ShowEarly(sim::Testbed& bed, Device& device, sim::Callback request, int after) {
    const sim::Clip::Picture& picture = MainClip().pictures[0];
    const VideoWindow window(
        device, {.width = picture.width / 2, .height = picture.height / 2, .format = sim::kArgb8888});
    sim::ClipPlayer player(device, MainClip());
    const sim::SurfaceHandle target = player.NextTarget();
    EXPECT_EQ(window.Show(target), 0u);
    bed.gpu.Delay({Engine::Decode});
    if (after >= 0) bed.faults.Fail(request, /*times=*/1, after);
    EXPECT_EQ(player.DecodeNext(), 0u);
    EXPECT_EQ(window.Show(target), 0u);
    return HashOf(device.View(window.Surface()));
}

TEST(RefusedSynchronisation, NeverMakesPlayersShowUnfinishedPictures) {
    const auto on9 = [](sim::Callback request, int after) {
        sim::Testbed bed({.chip = sim::kChip130});
        return ShowEarly(bed, bed.OpenDx9(), request, after);
    };
    const auto on11 = [](int after) {
        sim::Testbed bed({.chip = sim::kChip143});
        return ShowEarly(bed, bed.OpenDx11(), sim::Callback::DxxMakeResident, after);
    };
    // The expected pictures are those without a refusal (-1).
    const uint64_t shown9 = on9(sim::Callback::AcquireObject, -1), shown11 = on11(-1);
    for (const sim::Callback request : {sim::Callback::AcquireObject, sim::Callback::ReleaseObject})
        for (const int after : {0, 1, 2}) EXPECT_EQ(on9(request, after), shown9) << after;
    for (const int after : {0, 1, 2}) EXPECT_EQ(on11(after), shown11) << after;
}

/// Two surfaces in one allocation, as a host may keep the elements of an array.
struct SharedMemory {
    HostHandle first = 0, second = 0;
    decltype(HostCallbacks::HostQueryAllocationInfo) ask = nullptr;
} sharedMemory;

TEST(SurfacesInOneAllocation, WaitForTheDecoderOfEachOther) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& device = bed.OpenDx9();
        const sim::Clip::Picture& picture = MainClip().pictures[0];
        const auto create = [&] {
            return device.CreateSurface(
                {.width = picture.width, .height = picture.height, .use = sim::Use::DecodeTarget});
        };
        const sim::SurfaceHandle first = create(), second = create();
        // From here on, the host answers each question about the second surface's memory with that of the
        // first.
        sharedMemory = {first.resource, second.resource, Host().HostQueryAllocationInfo};
        Host().HostQueryAllocationInfo = [](HostHandle host, HostHandle resource, uint32_t subresource,
                                            uint32_t query, void* answer) {
            const bool isAboutMemory = query != static_cast<uint32_t>(HostSurfaceQuery::LibrarySurface);
            if (isAboutMemory && resource == sharedMemory.second) resource = sharedMemory.first;
            sharedMemory.ask(host, resource, subresource, query, answer);
        };
        sim::VideoDecoder decoder(device, MainClip().stream, picture.width, picture.height);
        for (const sim::SurfaceHandle target : {first, second})
            ASSERT_EQ(decoder.Decode(target, picture.buffers), 0u);
        // A hash of the second surface as a window shows it.
        const auto show = [&] {
            const VideoWindow window(device, kWindow);
            window.Show(second);
            return HashOf(device.View(window.Surface()));
        };
        // Both surfaces share memory, so a change of the first one shows in the second one.
        const uint64_t expected = show();
        sim::Fill(device.View(first), kAll, 0x108080);
        EXPECT_NE(show(), expected);
        // Now the late decoder restores the picture, by way of the first surface. The second one must wait
        // for it.
        bed.gpu.Delay({Engine::Decode});
        ASSERT_EQ(decoder.Decode(first, picture.buffers), 0u);
        EXPECT_EQ(show(), expected) << chip.family;
    }
}

}  // namespace
}  // namespace mmd::side_by_side_test
