#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <gtest/gtest.h>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "encode/window.h"
#include "mmd/h264_encoder_settings.h"
#include "mmd/property_encoder_records.h"
#include "platform/clock.h"
#include "simulator/host/testbed.h"
#include "simulator/player/encoder_channel.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_encoder.h"
#include "support/strict_h264.h"
#include "support/strict_hevc.h"

// Recordings of a desktop during which the recorded windows, their colour space, size and frame rate change
// at any time. Each decoded picture is converted to RGB as the stream's VUI says, and compared with the
// window. `Up(n)` is a random number from 0 to n, and `Chance(p)` is true in p percent of its calls.

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on.

namespace mmd::recordings_test {
namespace {

using encode_test::IsLike;
using encode_test::PropertyFilm;
using encode_test::Rgb;
using encode_test::ShownAt;
using sim::VideoEncoder;

/// The sizes of few windows are multiples of the block size.
constexpr std::array<std::array<uint32_t, 2>, 3> kSizes{{{320, 240}, {254, 148}, {338, 212}}};
constexpr uint32_t kFormats[] = {sim::kXrgb8888, sim::kArgb8888, sim::kAbgr8888, sim::kRgb2101010,
                                 encode_test::kAbgr2101010};

/// The two colours of a recorded window, side by side, and its size.
struct Shot {
    Rgb left, right;
    uint32_t width, height;
};

/// The output of an encoder, in coding order.
struct Recording {
    sim::ByteList stream;
    std::vector<uint32_t> numbers;  ///< the number of each picture
};

/// Windows in all RGB formats, from which a random one is recorded each time.
class Desktop : public encode_test::Dice {
public:
    Desktop(sim::Dx9Device& device, uint32_t seed) : Dice(seed), device_(device) {
        for (const uint32_t format : kFormats)
            windows_.push_back(device.CreateSurface({.width = 352, .height = 256, .format = format}));
    }

    /// Draws random colours into a random window, and stores them as `shot`.
    sim::SurfaceHandle Draw() {
        const auto color = [this] {
            return Rgb{static_cast<int>(Up(255)), static_cast<int>(Up(255)), static_cast<int>(Up(255))};
        };
        const sim::SurfaceHandle window = windows_[Up(windows_.size() - 1)];
        shot = {color(), color(), size[0], size[1]};
        encode_test::DrawWindow(device_.View(window), static_cast<int32_t>(size[0] / 2), shot.left,
                                shot.right, /*hasRedInLowestBits=*/false);
        return window;
    }
    void Resize() { size = kSizes[Up(kSizes.size() - 1)]; }
    /// Waits for the next picture. Sometimes the computer sleeps so long that counters of milliseconds or
    /// nanoseconds may wrap around.
    void Wait() {
        constexpr std::chrono::hours kDay{24};
        // Counters of milliseconds with 32 bits wrap around after 49.7 days.
        clock_.Suspend(!Chance(5) ? platform::ms{40} : Chance(50) ? 49 * kDay : 104 * kDay);
    }

    std::array<uint32_t, 2> size = kSizes[0];
    Shot shot{};

private:
    sim::Dx9Device& device_;
    platform::ManualClock clock_;
    std::vector<sim::SurfaceHandle> windows_;
};

/// Expects the window's colours and size in a decoded picture whose VUI is `vui`.
void ExpectShot(const Shot& shot, const sim::Frame& frame, const strict::SignalInformation& vui) {
    ASSERT_EQ(frame.width, shot.width);
    ASSERT_EQ(frame.height, shot.height);
    ASSERT_TRUE(vui.hasSignal && vui.event.hasColors);
    // The lines of both fields.
    for (const uint32_t y : {0u, 1u, 2u, 3u, shot.height - 1, shot.height - 3}) {
        EXPECT_TRUE(IsLike(ShownAt(frame, 0, y, vui.event), shot.left)) << "line " << y;
        EXPECT_TRUE(IsLike(ShownAt(frame, shot.width - 1, y, vui.event), shot.right)) << "line " << y;
    }
}

/// Expects each accepted picture once and in its colours. The two fields of a frame show the same window.
void ExpectAllShots(const Recording& recording, const std::map<uint32_t, Shot>& given, bool isH264,
                    bool codesFields) {
    ASSERT_EQ(recording.numbers.size(), given.size());
    // Read the VUI of each coded picture, and decode the frames.
    std::vector<strict::SignalInformation> vui;
    strict::Faults faults;
    std::vector<sim::Frame> frames;
    if (isH264) {
        const strict::h264::Stream stream = strict::h264::Read(recording.stream);
        faults = stream.faults;
        for (const auto& picture : stream.pictures) vui.emplace_back(*picture.sequence.usability);
        frames = codesFields ? sim::DecodeH264(recording.stream) : sim::DecodeH264AsCoded(recording.stream);
    } else {
        const strict::hevc::Stream stream = strict::hevc::Read(recording.stream);
        faults = stream.faults;
        for (const auto& picture : stream.pictures) vui.emplace_back(*picture.sequence.usability);
        frames = sim::DecodeHevc(recording.stream);
    }
    EXPECT_EQ(faults, strict::Faults{});
    // Compare each frame with the window that was recorded under its number.
    const size_t fields = codesFields ? 2 : 1;
    ASSERT_EQ(vui.size(), given.size());
    ASSERT_EQ(frames.size(), given.size() / fields);
    for (size_t i = 0; i < frames.size() && !testing::Test::HasFailure(); ++i) {
        SCOPED_TRACE("coded as number " + std::to_string(i));
        const auto shot = given.find(recording.numbers[fields * i]);
        ASSERT_NE(shot, given.end());
        ExpectShot(shot->second, frames[i], vui[fields * i]);
    }
}

/// A session of the first encode engine.
class FirstSession {
public:
    /// Plain frames, interlaced, with temporal layers, with intra refresh, or with B frames.
    enum class Kind { Frames, Fields, Layers, Refreshed, Reordered };

    FirstSession(sim::Dx9Device& device, Desktop& desktop, Kind kind)
        : kind_(kind),
          desktop_(desktop),
          encoder_(device, {.width = desktop.size[0],
                            .height = desktop.size[1],
                            .layers = kind == Kind::Layers ? 1 + desktop.Up(3) : 0}) {
        EXPECT_TRUE(encoder_);
        ChoosePattern();
    }

    /// Records so many pictures, and expects all of them.
    void Run(uint32_t pictures) {
        for (uint32_t i = 0; i < pictures && !testing::Test::HasFailure(); ++i) {
            if (desktop_.Chance(25)) ChangeColors();
            if (desktop_.Chance(10)) ChangeRate();
            if (desktop_.Chance(4) && !isSecondField_) Resize();
            Encode();
            if (desktop_.Chance(70)) Collect();
            desktop_.Wait();
        }
        // Complete the last frame, and have delayed pictures encoded. Streams with layers delay none.
        if (isSecondField_) Encode();
        Collect();
        if (kind_ != Kind::Layers) {
            EXPECT_EQ(encoder_.Finish(), 0u);
        }
        for (int i = 0; i < 8; ++i) Collect();  // each call frees space for pictures that still wait
        ExpectAllShots(recording_, given_, /*isH264=*/true, /*codesFields=*/kind_ == Kind::Fields);
    }

private:
    /// Sets the picture types that this kind of stream has.
    void ChoosePattern() {
        constexpr uint32_t kMacroblocks = 45;  // refreshed in each picture
        const bool refreshes = kind_ == Kind::Refreshed, reorders = kind_ == Kind::Reordered;
        const EncodeH264PictureSettings settings{
            .flags = EncodeH264PictureSettings::kHasRefreshed | EncodeH264PictureSettings::kHasBFrames,
            .codesArithmetically = 1,
            .idrPeriod = refreshes || desktop_.Chance(50) ? 0 : 7 + desktop_.Up(20),
            .refresh = refreshes ? EncodeH264PictureSettings::kFirstRefresh : 0u,
            .refreshed = refreshes ? kMacroblocks : 0u,
            .bFrames = reorders ? 1 + desktop_.Up(3) : 0};
        sim::ApplicationRecord record(sizeof settings);
        EXPECT_EQ(encoder_.SetParameters(VideoEncoder::kPictures, record.Put(0, settings)), 0u);
    }
    /// Changes the colour space and chroma siting that the stream signals, to which windows are converted.
    void ChangeColors() {
        constexpr uint32_t kMatrices[] = {1, 2, 5, 6, 8, 9};  // matrix_coefficients; 8 isn't supported
        sim::ApplicationRecord record(sizeof(EncodeH264Usability)), in(sizeof(EncodeH264Number)),
            out(sizeof(EncodeH264Number));
        out.Put(offsetof(EncodeH264Place, record), record.Address());
        ASSERT_EQ(encoder_.Command(static_cast<uint32_t>(EncodeH264Command::GetUsability), &in, &out), 0u);
        auto usability = record.Get<EncodeH264Usability>(0);
        usability.video_signal_type_present_flag = desktop_.Chance(90);
        usability.video_full_range_flag = desktop_.Up(1);
        usability.colour_description_present_flag = desktop_.Chance(90);
        usability.matrix_coefficients = kMatrices[desktop_.Up(std::size(kMatrices) - 1)];
        usability.chroma_loc_info_present_flag = desktop_.Chance(50);
        usability.chroma_sample_loc_type_top_field = desktop_.Up(5);
        constexpr auto kUsability = static_cast<VideoEncoder::ParameterItem>(EncodeH264Items::kUsability);
        Try([&] { return encoder_.SetParameters(kUsability, record.Put(0, usability)); });
    }
    /// Changes frame rate and bit rate.
    void ChangeRate() {
        const EncodeH264RateSettings rate{.bitrate = 1'000'000 + desktop_.Up(1'000'000),
                                          .peakBitrate = 3'000'000,
                                          .rateNumerator = 24 + desktop_.Up(36),
                                          .qpOfI = 26,
                                          .qpOfP = 26,
                                          .qpOfB = 26,
                                          .bufferBits = 1'000'000};
        sim::ApplicationRecord record(sizeof rate);
        Try([&] { return encoder_.SetParameters(VideoEncoder::kRate, record.Put(0, rate)); });
    }
    /// Changes the size while finished outputs wait to be fetched.
    void Resize() {
        if (kind_ == Kind::Layers) return;  // these streams need another record for a restart
        desktop_.Resize();
        EncodeH264StreamChange stream{
            .width = desktop_.size[0], .height = desktop_.size[1], .codesFields = kind_ == Kind::Fields};
        EncodeH264Change change{.stream = &stream};
        sim::ApplicationRecord in(sizeof change), out(24);
        in.Put(0, change);
        ASSERT_EQ(encoder_.Command(static_cast<uint32_t>(EncodeH264Command::ChangeSession), &in, &out), 0u);
        ChoosePattern();
    }
    /// Records a window, or the second field of the last one. IDR pictures and headers are requested by
    /// chance.
    void Encode() {
        VideoEncoder::Request request;
        if (kind_ == Kind::Fields) {
            request.part = isSecondField_ ? VideoEncoder::Part::BottomField : VideoEncoder::Part::TopField;
            isSecondField_ = !isSecondField_;
        }
        if (request.part != VideoEncoder::Part::BottomField) window_ = desktop_.Draw();
        if (desktop_.Chance(10)) request.type = VideoEncoder::Type::Idr;
        request.insertsHeaders = desktop_.Chance(10);
        uint32_t number = 0;
        Try([&] { return encoder_.Encode(window_, request, &number); });
        EXPECT_TRUE(given_.emplace(number, desktop_.shot).second)
            << "the picture number " << number << " comes twice";
    }
    /// Repeats a step while the encoder is busy, and fetches outputs to free space.
    void Try(auto step) {
        uint32_t status = step();
        for (int i = 0; status == VideoEncoder::kBusy && i < 20; ++i) {
            Collect();
            status = step();
        }
        ASSERT_EQ(status, 0u);
    }
    void Collect() {
        for (const VideoEncoder::Output& output : encoder_.Take()) {
            ASSERT_EQ(output.status, EncodeH264Output::kReady);
            recording_.numbers.push_back(output.frameId);
            recording_.stream.insert(recording_.stream.end(), output.data.begin(), output.data.end());
        }
    }

    const Kind kind_;
    Desktop& desktop_;
    VideoEncoder encoder_;
    sim::SurfaceHandle window_{};
    bool isSecondField_ = false;
    std::map<uint32_t, Shot> given_;
    Recording recording_;
};

/// Sixty windows of random colours and formats for each kind of stream.
TEST(ScreenRecordings, KeepColorsAndSizeOnTheFirstEncodeEngine) {
    using enum FirstSession::Kind;
    const auto [first, end] = encode_test::RandomSeeds(2);
    for (const auto kind : {Frames, Fields, Layers, Refreshed, Reordered}) {
        for (uint32_t seed = first; seed < end; ++seed) {
            constexpr const char* kNames[] = {"frames", "fields", "layers", "intra refresh", "B frames"};
            SCOPED_TRACE(testing::Message() << kNames[static_cast<size_t>(kind)] << ", seed " << seed);
            sim::Testbed bed;
            sim::Dx9Device& device = bed.OpenDx9();
            Desktop desktop(device, seed);
            FirstSession(device, desktop, kind).Run(60);
            if (HasFailure()) return;
        }
    }
}

/// An interface, and the ids of the properties that a recorder needs.
struct NewerEncoder {
    const char* name;
    EncoderInterface interface;
    sim::Chip chip;
    uint32_t width, height, input, type, repeats;  ///< size, surface, picture type, repeated headers
    uint32_t firstOutput;                          ///< the first `OutputProperty`
    uint32_t layers, activeLayers, layerSelect, keyPeriod, refreshMode, refreshPeriod, rate;
    uint32_t references = 0, codesFields = 0, isBottom = 0;  ///< H.264 only

    bool IsH264() const { return interface == EncoderInterface::H264; }
    /// The interfaces of H.264 and HEVC have different numbers for some commands.
    uint32_t NumberOf(PropertyEncoderCommand h264, HevcEncoderCommand hevc) const {
        return IsH264() ? static_cast<uint32_t>(h264) : static_cast<uint32_t>(hevc);
    }
};

/// The encoder with the properties `P` on a GPU.
template <class P>
constexpr NewerEncoder On(const char* name, EncoderInterface interface, sim::Chip chip) {
    NewerEncoder ids{.name = name,
                     .interface = interface,
                     .chip = chip,
                     .width = P::kWidth,
                     .height = P::kHeight,
                     .input = P::kInputPicture,
                     .type = P::kPictureTypeRequest,
                     .repeats = P::kRepeatHeaders,
                     .firstOutput = P::kFirstOutput,
                     .layers = P::kTemporalLayerCount,
                     .activeLayers = P::kActiveTemporalLayers,
                     .layerSelect = P::kLayerSelect,
                     .keyPeriod = P::kKeyPeriod,
                     .refreshMode = P::kRefreshMode,
                     .refreshPeriod = P::kRefreshPeriod,
                     .rate = P::kFrameRateNumerator};
    if constexpr (requires { P::kFieldCoding; }) {
        ids.references = P::kNumRefFrames;
        ids.codesFields = P::kFieldCoding;
        ids.isBottom = P::kIsBottomField;
    }
    return ids;
}

using H264 = EncodeH264Property;
using Hevc = EncodeHevcProperty;
const NewerEncoder kNewerEncoders[] = {
    On<H264>("H.264, first engine", EncoderInterface::H264, sim::kChip142),
    On<H264>("H.264, second engine", EncoderInterface::H264, sim::kChip143),
    On<H264>("H.264, third engine", EncoderInterface::H264, sim::kChip146),
    On<Hevc>("HEVC, first engine", EncoderInterface::Hevc, sim::kChip142),
    On<Hevc>("HEVC, third engine", EncoderInterface::Hevc, sim::kChip146),
    On<Hevc>("HEVC, decode engine", EncoderInterface::Hevc, sim::kChip141),
    On<DecodeEngineHevcProperty>("HEVC, decode engine's own interface", EncoderInterface::DecodeEngineHevc,
                                 sim::kChip141)};

/// A session of a newer encoder, which uses the records of `mmd/property_encoder_records.h` directly.
class NewerSession {
public:
    NewerSession(sim::Dx9Device& device, Desktop& desktop, const NewerEncoder& ids)
        : ids_(ids), desktop_(desktop), channel_(device, static_cast<uint32_t>(ids.interface)) {
        PropertySessionRequest request{.session = &session_};
        EXPECT_EQ(Send(request), ClientStatus::Ok);
        codesFields_ = ids.codesFields != 0 && desktop.Chance(30);
        Start();
    }

    /// Records so many pictures, and expects all of them.
    void Run(uint32_t pictures) {
        for (uint32_t i = 0; i < pictures && !testing::Test::HasFailure(); ++i) {
            // Some encoders can't change the rate while the session runs.
            if (desktop_.Chance(10)) Set(ids_.rate, 24 + desktop_.Up(36), /*mayFail=*/true);
            if (desktop_.Chance(4) && !isSecondField_) Restart();
            Encode();
            if (desktop_.Chance(70)) Collect();
            desktop_.Wait();
        }
        // Complete the last frame.
        if (isSecondField_) Encode();
        Stop();
        Collect();
        ExpectAllShots(recording_, given_, ids_.IsH264(), codesFields_);
    }

private:
    template <typename Record>
    ClientStatus Send(Record& record, std::span<const sim::SurfaceHandle> surfaces = {}) {
        record.command.session = session_;
        EXPECT_EQ(channel_.Send(&record, surfaces), 0u);
        return record.command.status;
    }
    uint64_t Get(uint32_t property) {
        PropertyValue value;
        PropertyRead read{.property = property, .value = &value};
        EXPECT_EQ(Send(read), ClientStatus::Ok) << property;
        return value.value;
    }
    void Set(uint32_t property, uint64_t value, bool mayFail = false) {
        if (property == 0) return;  // this encoder lacks it
        // A value must have the property's own type, which reading it returns.
        PropertyWrite write{.property = property};
        PropertyRead read{.property = property, .value = &write.value};
        ASSERT_EQ(Send(read), ClientStatus::Ok) << property;
        write.value.value = value;
        const ClientStatus status = Send(write);
        EXPECT_TRUE(status == ClientStatus::Ok || mayFail) << property << " to " << value;
    }

    /// Chooses random settings, and starts the session.
    void Start() {
        const bool refreshes = !codesFields_ && desktop_.Chance(30);
        const uint32_t layers = codesFields_ || refreshes ? 1 : 1 + desktop_.Up(3);
        Set(ids_.codesFields, codesFields_);
        Set(ids_.width, desktop_.size[0]);
        Set(ids_.height, desktop_.size[1] / (codesFields_ ? 2 : 1));  // of a field
        Set(ids_.references, 4);                                      // as many as four layers need
        Set(ids_.layers, layers);
        Set(ids_.activeLayers, layers);
        Set(ids_.keyPeriod, desktop_.Chance(50) ? 0 : 5 + desktop_.Up(20));
        Set(ids_.refreshMode, refreshes ? 1 + desktop_.Up(1) : 0);  // once per key period, or always
        Set(ids_.refreshPeriod, 1 + desktop_.Up(7));
        if (ids_.interface != EncoderInterface::DecodeEngineHevc) SetVui();
        PropertyStateChange run;
        ASSERT_EQ(Send(run), ClientStatus::Ok);
    }
    /// Sets the signalled colour space and chroma siting, or none.
    void SetVui() {
        constexpr uint32_t kMatrices[] = {1, 2, 5, 6, 8, 9};  // matrix_coefficients; 8 isn't supported
        const EncodeSignal signal{.isFullRange = desktop_.Up(1),
                                  .hasColors = desktop_.Chance(90),
                                  .matrix = kMatrices[desktop_.Up(std::size(kMatrices) - 1)]};
        PropertyUsability change{.part = PropertyUsability::kSignal,
                                 .values = desktop_.Chance(90) ? &signal : nullptr};
        change.command.number =
            ids_.NumberOf(PropertyEncoderCommand::SetUsability, HevcEncoderCommand::SetUsability);
        ASSERT_EQ(Send(change), ClientStatus::Ok);
        const std::array<uint32_t, 2> location{desktop_.Up(5), 0};
        change.part = PropertyUsability::kChromaLocation;
        change.values = desktop_.Chance(50) ? location.data() : nullptr;
        ASSERT_EQ(Send(change), ClientStatus::Ok);
    }
    void Stop() {
        PropertyStateChange stop{.state = PropertyStateChange::kIdle};
        ASSERT_EQ(Send(stop), ClientStatus::Ok);
    }
    /// Restarts the session while finished outputs wait to be fetched.
    void Restart() {
        Stop();
        desktop_.Resize();
        Start();
    }
    /// Records a window, or the second field of the last one. Key pictures and headers are requested by
    /// chance.
    void Encode() {
        if (!isSecondField_) window_ = desktop_.Draw();
        Set(ids_.isBottom, isSecondField_);
        isSecondField_ = codesFields_ && !isSecondField_;
        Set(ids_.type, desktop_.Chance(10) ? static_cast<uint32_t>(EncodePictureType::Key) : 0);
        Set(ids_.repeats, desktop_.Chance(10));
        PropertyWrite input{.property = ids_.input, .value = {.type = PropertyType::Handle}};
        ASSERT_EQ(Send(input, {&window_, 1}), ClientStatus::Ok);
        uint32_t number = 0;
        PropertyEncode encode{.number = &number};
        encode.command.number = ids_.NumberOf(PropertyEncoderCommand::Encode, HevcEncoderCommand::Encode);
        ASSERT_EQ(Send(encode), ClientStatus::Ok);
        EXPECT_TRUE(given_.emplace(number, desktop_.shot).second)
            << "the picture number " << number << " comes twice";
    }
    /// Polls all outputs that are ready. After each, properties say where its data are, how long they are,
    /// and whether this is the picture's last output.
    void Collect() {
        struct {
            EncodeCommand command;
        } poll{};
        poll.command.number = ids_.NumberOf(PropertyEncoderCommand::Poll, HevcEncoderCommand::Poll);
        while (Send(poll) == ClientStatus::Ok) {
            const auto get = [this](OutputProperty output) {
                return Get(ids_.firstOutput + static_cast<uint32_t>(output));
            };
            const auto* const data = reinterpret_cast<const std::byte*>(get(OutputProperty::Data));
            recording_.stream.insert(recording_.stream.end(), data, data + get(OutputProperty::Bytes));
            if (get(OutputProperty::IsLast) != 0)
                recording_.numbers.push_back(static_cast<uint32_t>(get(OutputProperty::Number)));
        }
        EXPECT_EQ(poll.command.status, ClientStatus::NothingYet);
    }

    const NewerEncoder& ids_;
    Desktop& desktop_;
    const sim::EncoderChannel channel_;
    uint64_t session_ = 0;
    sim::SurfaceHandle window_{};
    bool codesFields_ = false, isSecondField_ = false;
    std::map<uint32_t, Shot> given_;
    Recording recording_;
};

/// Fifty windows of random colours and formats for each encoder.
TEST(ScreenRecordings, KeepColorsAndSizeOnNewerEncodeEngines) {
    const auto [first, end] = encode_test::RandomSeeds(2);
    for (const NewerEncoder& encoder : kNewerEncoders) {
        sim::Testbed bed({.chip = encoder.chip, .settings = {{"HevcEncEnable", "1"}}});
        sim::Dx9Device& device = bed.OpenDx9();
        for (uint32_t seed = first; seed < end; ++seed) {
            SCOPED_TRACE(testing::Message() << encoder.name << ", seed " << seed);
            Desktop desktop(device, seed);
            NewerSession(device, desktop, encoder).Run(50);
            if (HasFailure()) return;
        }
    }
}

/// A slide that is shown for half a second, full of letters that are five pixels wide. The last picture may
/// differ from it by a tenth of the contrast.
TEST(ScreenRecordings, KeepSmallTextReadable) {
    constexpr uint32_t kWidth = encode_test::kWidth, kHeight = encode_test::kHeight, kPictures = 15;
    constexpr int kInk = 20, kPaper = 235, kMostError = 24;
    // Draw the slide, in grey.
    sim::Frame slide{kWidth, kHeight, {}};
    slide.planes[0].assign(size_t{kWidth} * kHeight, kPaper);
    slide.planes[1].assign(slide.planes[0].size() / 4, 128);
    slide.planes[2] = slide.planes[1];
    encode_test::Dice dice(1);
    for (uint32_t y = 0; y < kHeight; ++y) {
        for (uint32_t x = 0; x < kWidth; ++x) {
            // Letters of 5 x 8 pixels, whose pixels are random, with gaps of 2 and 4 pixels.
            const bool isLetter = x % 7 < 5 && y % 12 < 8;
            if (isLetter && dice.Chance(50)) slide.planes[0][size_t{y} * kWidth + x] = kInk;
        }
    }
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight});
    sim::DrawFrame(device.View(picture), slide);
    for (const PropertyFilm::Codec& codec : {encode_test::kHevcCodec, encode_test::kH264Codec}) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        PropertyFilm film(device, codec);
        ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.encoder.SetSurface(codec.input, picture), 0u);
        for (uint32_t i = 0; i < kPictures; ++i) {
            ASSERT_EQ(film.encoder.Encode(), 0u);
            film.Collect();
        }
        const std::vector<sim::Frame> shown = codec.decode(film.stream);
        ASSERT_EQ(shown.size(), kPictures);
        for (size_t i = 0; i < slide.planes[0].size(); ++i)
            ASSERT_NEAR(shown.back().planes[0][i], slide.planes[0][i], kMostError)
                << "at " << i % kWidth << ", " << i / kWidth;
    }
}

}  // namespace
}  // namespace mmd::recordings_test
