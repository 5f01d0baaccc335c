#include <gtest/gtest.h>
#include <string>
#include <type_traits>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "encode/window.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_encoder.h"
#include "support/strict_h264.h"
#include "support/strict_hevc.h"

// Recordings of what a desktop's windows hold.

namespace mmd::windows_test {
namespace {

using encode_test::IsLike;
using encode_test::kHeight;
using encode_test::kWidth;
using encode_test::PropertyFilm;
using encode_test::Rgb;
using encode_test::ShownAt;

constexpr Rgb kLeft{200, 60, 30}, kRight{30, 60, 200};

template <typename Device>
sim::SurfaceHandle MakeWindow(Device& device, uint32_t format) {
    constexpr bool kBeginsWithRed = std::is_same_v<Device, sim::Dx11Device>;
    // Most windows are larger than what is recorded of them.
    const sim::SurfaceHandle window =
        device.CreateSurface({.width = kWidth + 8, .height = kHeight + 6, .format = format});
    encode_test::DrawWindow(device.View(window), kWidth / 2, kLeft, kRight, kBeginsWithRed);
    return window;
}

void ExpectWindow(const std::vector<sim::Frame>& shown, const strict::SignalInformation& told,
                  bool hasTenBits = false) {
    ASSERT_EQ(shown.size(), 1u);
    ASSERT_TRUE(told.hasSignal && told.signal.hasColors && told.signal.matrix != 2) << "players would guess";
    for (const uint32_t y : {0u, kHeight - 1}) {
        EXPECT_TRUE(IsLike(ShownAt(shown[0], 0, y, told.signal, hasTenBits), kLeft));
        EXPECT_TRUE(IsLike(ShownAt(shown[0], kWidth - 1, y, told.signal, hasTenBits), kRight));
    }
}

template <typename Device>
std::vector<uint32_t> WindowFormats() {
    std::vector<uint32_t> formats{sim::kXrgb8888, sim::kArgb8888, sim::kAbgr8888, sim::kRgb2101010};
    if constexpr (std::is_same_v<Device, sim::Dx9Device>) formats.push_back(encode_test::kAbgr2101010);
    return formats;
}

/// Whether there is such an encoder.
template <typename Device>
bool RecordByProperties(Device& device, const PropertyFilm::Codec& codec) {
    const bool isH264 = codec.interface == encode_test::Interface::H264;
    for (const uint32_t format : WindowFormats<Device>()) {
        SCOPED_TRACE(testing::Message()
                     << "interface " << static_cast<uint32_t>(codec.interface) << ", format " << format);
        PropertyFilm film(device, codec);
        if (!film.encoder) return false;
        // Engines of HEVC that know ten bits lose none of them.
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

template <typename Device>
uint32_t RecordWithAll(Device& device) {
    uint32_t encoders = RecordOnFirstEngine(device);
    for (const PropertyFilm::Codec& codec : encode_test::kCodecs)
        encoders += RecordByProperties(device, codec);
    return encoders;
}

TEST(Windows, AreRecordedByEveryEncoder) {
    const std::pair<sim::Chip, uint32_t> gpus[] = {
        {sim::kChip110, 2}, {sim::kChip130, 3},         {sim::kChip135, 2},
        {sim::kChip141, 3}, {sim::kChip142, 4},         {sim::ChipFor(142, 145), 4},
        {sim::kChip143, 4}, {sim::ChipFor(143, 40), 4}, {sim::kChip146, 4}};
    for (const auto& [chip, encoders] : gpus) {
        SCOPED_TRACE(std::to_string(chip.family) + "/" + std::to_string(chip.revision));
        sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
        EXPECT_EQ(RecordWithAll(bed.OpenDx9()), encoders);
        EXPECT_EQ(RecordWithAll(bed.OpenDx11()), encoders);
        if (HasFatalFailure()) return;
    }
}

/// Applications may say themselves what the engine gets. The simulated one knows RGB of eight bits.
TEST(Windows, AreNotTakenForOtherOnes) {
    using H264 = encode_test::H264;
    sim::Testbed bed({.chip = sim::kChip143});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    for (const uint32_t format : {sim::kArgb8888, sim::kAbgr8888, sim::kRgb2101010}) {
        SCOPED_TRACE(format);
        PropertyFilm film(dx9, encode_test::kCodecs[1]);
        ASSERT_EQ(film.encoder.Set(H264::kInputKind, 1), 0u);
        ASSERT_EQ(film.encoder.Set(H264::kInputOption, 1), 0u);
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

}  // namespace
}  // namespace mmd::windows_test
