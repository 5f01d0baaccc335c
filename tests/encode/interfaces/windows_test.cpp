#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <optional>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "encode/window.h"
#include "mmd/h264_encoder_settings.h"
#include "mmd/property_encoder_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_encoder.h"
#include "support/strict_h264.h"
#include "support/strict_hevc.h"

// Recordings of windows in RGB formats. Decoded pictures are converted to RGB as the stream's VUI says, and
// compared with the window.

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on. `ChipFor(142, 145)` is a later GPU of family 142, which has the
// second generation, too.

namespace mmd::windows_test {
namespace {

using encode_test::IsLike;
using encode_test::kHeight;
using encode_test::kWidth;
using encode_test::PropertyFilm;
using encode_test::Rgb;
using encode_test::ShownAt;

constexpr Rgb kLeft{200, 60, 30}, kRight{30, 60, 200};  // the window's colours

/// Creates a surface of this format with both colours.
template <typename Device>
sim::SurfaceHandle MakeWindow(Device& device, uint32_t format) {
    constexpr bool kHasRedInLowestBits = std::is_same_v<Device, sim::Dx11Device>;
    // Most windows are larger than the recorded part.
    const sim::SurfaceHandle window =
        device.CreateSurface({.width = kWidth + 8, .height = kHeight + 6, .format = format});
    encode_test::DrawWindow(device.View(window), kWidth / 2, kLeft, kRight, kHasRedInLowestBits);
    return window;
}

/// Expects a single picture with the window's colours.
void ExpectWindow(const std::vector<sim::Frame>& shown, const strict::SignalInformation& vui,
                  bool hasTenBits = false) {
    ASSERT_EQ(shown.size(), 1u);
    constexpr uint32_t kUnspecified = 2;  // matrix_coefficients
    ASSERT_TRUE(vui.hasSignal && vui.event.hasColors && vui.event.matrix != kUnspecified)
        << "players would have to guess the colour space";
    for (const uint32_t y : {0u, kHeight - 1}) {
        EXPECT_TRUE(IsLike(ShownAt(shown[0], 0, y, vui.event, hasTenBits), kLeft));
        EXPECT_TRUE(IsLike(ShownAt(shown[0], kWidth - 1, y, vui.event, hasTenBits), kRight));
    }
}

/// The RGB formats in which hosts of this Direct3D version have windows.
template <typename Device>
std::vector<uint32_t> WindowFormats() {
    std::vector<uint32_t> formats{sim::kXrgb8888, sim::kArgb8888, sim::kAbgr8888, sim::kRgb2101010};
    if constexpr (std::is_same_v<Device, sim::Dx9Device>) formats.push_back(encode_test::kAbgr2101010);
    return formats;
}

/// Records a window in each format with a newer encoder. Returns false if the GPU has no such encoder.
template <typename Device>
bool RecordByProperties(Device& device, const PropertyFilm::Codec& codec) {
    const bool isH264 = codec.interface == encode_test::Interface::H264;
    for (const uint32_t format : WindowFormats<Device>()) {
        SCOPED_TRACE(testing::Message() << encode_test::NameOf(codec.interface) << ", format " << format);
        PropertyFilm film(device, codec);
        if (!film.encoder) return false;
        // HEVC engines with ten bits must keep the full precision.
        const bool hasTenBits = codec.interface == encode_test::Interface::Hevc &&
                                film.encoder.Set(encode_test::Hevc102::kHasTenBits, 1) == 0;
        EXPECT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        EXPECT_EQ(film.encoder.SetSurface(codec.input, MakeWindow(device, format)), 0u);
        EXPECT_EQ(film.encoder.Encode(), 0u);
        film.Collect();
        if (testing::Test::HasFailure()) return true;
        ExpectWindow(codec.decode(film.stream),
                     isH264 ? strict::SignalInformation(
                                  *strict::h264::Read(film.stream).pictures.at(0).sequence.usability)
                            : *strict::hevc::Read(film.stream).pictures.at(0).sequence.usability,
                     hasTenBits);
    }
    return true;
}

/// The same with the first generation's encoder.
template <typename Device>
bool RecordOnFirstEngine(Device& device) {
    for (const uint32_t format : WindowFormats<Device>()) {
        SCOPED_TRACE(testing::Message() << "first engine, format " << format);
        sim::VideoEncoder encoder(device, {.width = kWidth, .height = kHeight});
        if (!encoder) return false;
        EXPECT_EQ(encoder.Encode(MakeWindow(device, format)), 0u);
        const auto outputs = encoder.Take();
        EXPECT_EQ(outputs.size(), 1u);
        if (testing::Test::HasFailure()) return true;
        ExpectWindow(sim::DecodeH264(outputs[0].data),
                     *strict::h264::Read(outputs[0].data).pictures.at(0).sequence.usability);
    }
    return true;
}

/// Returns the number of encoders that the GPU has.
template <typename Device>
uint32_t RecordWithAll(Device& device) {
    uint32_t encoders = RecordOnFirstEngine(device);
    for (const PropertyFilm::Codec& codec : encode_test::kCodecs)
        encoders += RecordByProperties(device, codec);
    return encoders;
}

/// All RGB formats that windows have, on each GPU generation.
TEST(WindowRecordings, HaveTheColorsOfTheWindowWithEveryEncoder) {
    // GPUs, and how many of the four encoders they have: the first engine's, HEVC, H.264, and the decode
    // engine's own.
    const std::pair<sim::Chip, uint32_t> gpus[] = {
        {sim::kChip110, 2}, {sim::kChip130, 3},         {sim::kChip135, 2},
        {sim::kChip141, 3}, {sim::kChip142, 4},         {sim::ChipFor(142, 145), 4},
        {sim::kChip143, 4}, {sim::ChipFor(143, 40), 4}, {sim::kChip146, 4}};
    for (const auto& [chip, encoders] : gpus) {
        SCOPED_TRACE("GPU family " + std::to_string(chip.family) + ", revision " +
                     std::to_string(chip.revision));
        sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
        EXPECT_EQ(RecordWithAll(bed.OpenDx9()), encoders);
        EXPECT_EQ(RecordWithAll(bed.OpenDx11()), encoders);
        if (HasFatalFailure()) return;
    }
}

/// If the application declares that its pictures are RGB, the engine reads them itself, and must be told the
/// order of the colours. The simulated engine supports eight-bit RGB only, and reports others as faults.
TEST(WindowRecordings, HaveTheColorsOfTheWindowIfTheEngineReadsRgbItself) {
    using H264 = encode_test::H264;
    sim::Testbed bed({.chip = sim::kChip143});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    for (const uint32_t format : {sim::kArgb8888, sim::kAbgr8888, sim::kRgb2101010}) {
        SCOPED_TRACE(testing::Message() << "format " << format);
        constexpr uint32_t kDeclared = 1;      // the pictures have another format than the stream
        constexpr uint32_t kWithoutTable = 1;  // other values need a file with tuning
        PropertyFilm film(dx9, encode_test::kH264Codec);
        ASSERT_EQ(film.encoder.Set(H264::kInputKind, kDeclared), 0u);
        ASSERT_EQ(film.encoder.Set(H264::kInputOption, kWithoutTable), 0u);
        ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.encoder.SetSurface(H264::kInputPicture, MakeWindow(dx9, format)), 0u);
        ASSERT_EQ(film.encoder.Encode(), 0u);
        film.Collect();
        const bool isRead = bed.gpu.TakeFaults().empty();
        EXPECT_EQ(isRead, format != sim::kRgb2101010);
        if (!isRead) continue;
        ExpectWindow(sim::DecodeH264(film.stream),
                     *strict::h264::Read(film.stream).pictures.at(0).sequence.usability);
    }
}

/// A window whose red changes horizontally and whose blue changes vertically, so that the positions of chroma
/// samples can be measured.
struct Slopes {
    static constexpr double kWidest = 12;  ///< pixels in which the colour rises, before it falls again
    static constexpr double kSteep = 20;   ///< change from one pixel to the next
    static constexpr uint32_t kRows = kHeight / 2;  ///< engines have no space for more

    /// Red at this column, or blue at this row.
    static double At(double place) {
        const double within = std::fmod(place, 2 * kWidest);
        return 15 + kSteep * std::min(within, 2 * kWidest - within);
    }
    /// Whether the gradient around this point is linear.
    static bool IsStraight(double place) { return std::abs(std::fmod(place, kWidest) - kWidest / 2) <= 1; }

    static void Draw(const sim::SurfaceView& window) {
        for (uint32_t y = 0; y < kRows; ++y) {
            const std::span<std::byte> row = window.Row(0, y);
            for (uint32_t x = 0; x < window.layout.width; ++x) {
                const std::array pixel{std::byte(At(y)), std::byte{60}, std::byte(At(x)), std::byte{255}};
                std::ranges::copy(pixel, row.begin() + 4 * size_t{x});
            }
        }
    }
};

/// The mean error of chroma, compared with the window at the chroma location that the stream signals.
double ChromaError(const sim::Frame& shown, const strict::SignalInformation& vui) {
    // Odd values of chroma_sample_loc_type are centred horizontally, even ones left-sited; each pair is
    // centred vertically, top or bottom.
    const uint32_t place = vui.hasChromaLocation ? vui.topChroma : 0;
    const double right = place % 2 * 0.5, below = std::array{0.5, 0.0, 1.0}.at(place / 2);  // in pixels
    // Compare the samples with Cb and Cr of the window's colour there (BT.601), where it changes steadily.
    // Samples that were sited half a pixel away would differ by more than 2.
    double sum = 0, count = 0;
    for (uint32_t row = 4; row + 4 < Slopes::kRows / 2; ++row) {
        for (uint32_t column = 4; column + 4 < kWidth / 2; ++column) {
            const double x = 2 * column + right, y = 2 * row + below;
            if (!Slopes::IsStraight(x) || !Slopes::IsStraight(y)) continue;
            const double red = Slopes::At(x), blue = Slopes::At(y),
                         luma = 0.299 * red + 0.587 * 60 + 0.114 * blue;
            const size_t sample = size_t{row} * (kWidth / 2) + column;
            const double scale = 224.0 / 255;
            sum += std::abs(shown.planes[1][sample] - 128 - scale * (blue - luma) / 1.772) +
                   std::abs(shown.planes[2][sample] - 128 - scale * (red - luma) / 1.402);
            count += 2;
        }
    }
    return sum / count;
}

/// Expects the chroma location `place`, if the application has set any, in a recording of the window, a
/// video's picture, and the window again.
void ExpectChromaLocations(const std::vector<sim::Frame>& shown,
                           const std::vector<strict::SignalInformation>& vui, std::optional<uint32_t> place) {
    ASSERT_EQ(shown.size(), 3u);
    ASSERT_EQ(vui.size(), 3u);
    for (const size_t window : {0, 2})
        EXPECT_LT(ChromaError(shown[window], vui[window]), 2) << "picture " << window;
    constexpr uint32_t kCentred = 1;  // the library's choice for RGB
    EXPECT_EQ(vui[0].topChroma, place.value_or(kCentred));
    EXPECT_EQ(vui[1].hasChromaLocation, place.has_value()) << "only the application knows it of a video";
    EXPECT_EQ(vui[1].topChroma, place.value_or(0));
}

/// The VUI of each picture.
std::vector<strict::SignalInformation> ReadVui(const sim::ByteList& stream, bool isH264) {
    std::vector<strict::SignalInformation> vui;
    const auto read = [&](const auto& units) {
        EXPECT_EQ(units.faults, strict::Faults{});
        for (const auto& picture : units.pictures) vui.emplace_back(*picture.sequence.usability);
    };
    isH264 ? read(strict::h264::Read(stream)) : read(strict::hevc::Read(stream));
    return vui;
}

/// chroma_sample_loc_type says where chroma lies between the pixels. For RGB, the library must place it
/// there. Of a video, whose chroma can't be moved, the stream may signal only what the application says.
TEST(WindowRecordings, HaveChromaSamplesWhereTheStreamSignalsThem) {
    constexpr std::optional<uint32_t> kPlaces[]{{}, 0, 1, 2, 3, 4, 5};  // chroma_sample_loc_type, or none
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip142, sim::kChip146}) {
        sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const sim::SurfaceHandle window = dx9.CreateSurface(
                                     {.width = kWidth, .height = kHeight, .format = sim::kXrgb8888}),
                                 film = dx9.CreateSurface({.width = kWidth, .height = kHeight});
        Slopes::Draw(dx9.View(window));
        sim::DrawFrame(dx9.View(film), encode_test::DrawPicture(0));
        for (const std::optional<uint32_t> place : kPlaces) {
            // The newer encoders, whose VUI is set by a command.
            for (const PropertyFilm::Codec& codec : {encode_test::kHevcCodec, encode_test::kH264Codec}) {
                const bool isH264 = codec.interface == encode_test::Interface::H264;
                SCOPED_TRACE(testing::Message()
                             << "GPU family " << chip.family << ", " << (isH264 ? "H.264" : "HEVC")
                             << ", chroma location " << testing::PrintToString(place));
                PropertyFilm recording(dx9, codec);
                if (!recording.encoder) continue;
                const std::array<uint32_t, 2> location{place.value_or(0), place.value_or(0)};
                constexpr uint32_t kSetH264Usability = 16, kSetHevcUsability = 17;
                const struct {
                    uint64_t part;
                    const void* values;
                } arguments{PropertyUsability::kChromaLocation, place ? location.data() : nullptr};
                ASSERT_EQ(
                    recording.encoder.Command(isH264 ? kSetH264Usability : kSetHevcUsability, arguments), 0u);
                ASSERT_EQ(recording.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
                for (const sim::SurfaceHandle picture : {window, film, window}) {
                    ASSERT_EQ(recording.encoder.SetSurface(codec.input, picture), 0u);
                    ASSERT_EQ(recording.encoder.Encode(), 0u);
                    recording.Collect();
                }
                ExpectChromaLocations(codec.decode(recording.stream), ReadVui(recording.stream, isH264),
                                      place);
            }
            // The first encode engine, whose VUI is a record of settings.
            SCOPED_TRACE(testing::Message()
                         << "GPU family " << chip.family << ", first encoder, chroma location "
                         << testing::PrintToString(place));
            sim::VideoEncoder encoder(dx9, {.width = kWidth, .height = kHeight});
            if (!encoder) continue;
            const EncodeH264Usability usability{.chroma_loc_info_present_flag = place.has_value(),
                                                .chroma_sample_loc_type_top_field = place.value_or(0),
                                                .chroma_sample_loc_type_bottom_field = place.value_or(0)};
            constexpr auto kUsability =
                static_cast<sim::VideoEncoder::ParameterItem>(EncodeH264Items::kUsability);
            sim::ApplicationRecord record(sizeof usability);
            ASSERT_EQ(encoder.SetParameters(kUsability, record.Put(0, usability)), 0u);
            sim::ByteList stream;
            for (const sim::SurfaceHandle picture : {window, film, window}) {
                ASSERT_EQ(encoder.Encode(picture), 0u);
                encoder.Collect(stream);
            }
            ExpectChromaLocations(sim::DecodeH264(stream), ReadVui(stream, true), place);
        }
    }
}

/// The host refuses a callback while the library converts the window. The picture is either refused or
/// encoded with the right chroma, never half converted.
TEST(WindowRecordings, HaveNoHalfConvertedPictureWhenACallbackIsRefused) {
    using enum sim::Callback;
    constexpr uint32_t kLeftSited = 0;
    const std::array<uint32_t, 2> location{kLeftSited, kLeftSited};
    for (const sim::Chip& chip : {sim::kChip142, sim::kChip146}) {
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const sim::SurfaceHandle window =
            dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
        Slopes::Draw(dx9.View(window));
        for (const sim::Callback callback : {CreateResource, LockAllocation, AcquireCommandBuffer,
                                             AddAllocationRefEx2, QueryAllocationInfo}) {
            for (int after = 0; after < 12; after += 2) {  // successful calls before the refused one
                SCOPED_TRACE(testing::Message() << "GPU family " << chip.family << ", callback "
                                                << static_cast<uint32_t>(callback) << " after " << after);
                PropertyFilm recording(dx9, encode_test::kH264Codec);
                constexpr uint32_t kSetUsability = 16;
                ASSERT_EQ(
                    recording.encoder.Command(
                        kSetUsability, std::array<uint64_t, 2>{PropertyUsability::kChromaLocation,
                                                               reinterpret_cast<uint64_t>(location.data())}),
                    0u);
                ASSERT_EQ(recording.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
                ASSERT_EQ(recording.encoder.SetSurface(H264Property::kInputPicture, window), 0u);
                // The callback fails once, so at most one of three pictures may be refused.
                bed.faults.Fail(callback, /*times=*/1, after);
                size_t accepted = 0;
                for (int i = 0; i < 3; ++i) accepted += recording.encoder.Encode() == 0;
                bed.faults = {};
                recording.Collect();
                const std::vector<sim::Frame> shown = sim::DecodeH264(recording.stream);
                const auto vui = ReadVui(recording.stream, true);
                EXPECT_GE(accepted, 2u);
                ASSERT_EQ(shown.size(), accepted);
                // Wrongly sited chroma would differ by more than 2.
                for (size_t i = 0; i < shown.size(); ++i) EXPECT_LT(ChromaError(shown[i], vui[i]), 2);
            }
        }
    }
}

}  // namespace
}  // namespace mmd::windows_test
