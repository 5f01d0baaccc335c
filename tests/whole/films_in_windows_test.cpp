#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <optional>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"

// Videos that reach over the edges of their windows show the same pixels inside the window as when they are
// fully visible. Players release all of their memory when they end.

namespace mmd::films_in_windows_test {
namespace {

constexpr int kMargin = 48;  ///< space around a video that is fully visible

/// How a video is shown.
struct Look {
    const char* name;
    uint32_t film, window;           ///< formats
    std::array<int, 2> size, shown;  ///< width and height of the video, and on the screen
    /// Colour spaces of video and window, as Direct3D 11 numbers them; else BT.709 and RGB.
    std::optional<std::array<uint32_t, 2>> spaces{};
    uint32_t quarters = 0;  ///< clockwise rotation, in quarter turns
};

constexpr Look kLooks[] = {
    {"enlarged", sim::kNv12, sim::kXrgb8888, {96, 64}, {144, 96}},
    {"enlarged more than twice", sim::kNv12, sim::kXrgb8888, {64, 48}, {150, 110}},
    {"downscaled", sim::kNv12, sim::kXrgb8888, {192, 144}, {136, 100}},
    {"downscaled 4:1", sim::kNv12, sim::kXrgb8888, {480, 360}, {120, 90}},
    {"not scaled", sim::kNv12, sim::kXrgb8888, {144, 96}, {144, 96}},
    {"enlarged on NV12", sim::kNv12, sim::kNv12, {96, 64}, {144, 96}},
    {"YUY2, enlarged", sim::kYuy2, sim::kXrgb8888, {96, 64}, {144, 96}},
};
/// The video's last column shares its chroma sample with a column of the window beside the video.
constexpr Look kPackedLooks[] = {
    {"NV12 on a YUY2 window", sim::kNv12, sim::kYuy2, {96, 64}, {61, 95}},
    {"YUY2 on a YUY2 window", sim::kYuy2, sim::kYuy2, {48, 64}, {61, 95}},
};
/// Colour spaces of Direct3D 11: 13 is BT.2020 with PQ in studio range, 12 RGB with PQ, 0 usual RGB.
constexpr std::array<uint32_t, 2> kPqToPq{13, 12}, kPqToRgb{13, 0};
constexpr Look kHdrLooks[] = {
    {"HDR, enlarged", sim::kP010, sim::kRgb2101010, {96, 64}, {144, 96}, kPqToPq},
    {"HDR, downscaled", sim::kP010, sim::kRgb2101010, {192, 144}, {136, 100}, kPqToPq},
    {"HDR on an SDR display, enlarged", sim::kP010, sim::kArgb8888, {96, 64}, {144, 96}, kPqToRgb},
};

constexpr Look kRotatedLooks[] = {
    {"rotated by 90 degrees, enlarged", sim::kNv12, sim::kXrgb8888, {96, 64}, {96, 144}, {}, 1},
    {"rotated by 270 degrees, downscaled", sim::kNv12, sim::kXrgb8888, {144, 192}, {136, 100}, {}, 3},
    {"rotated by 270 degrees, not scaled", sim::kNv12, sim::kXrgb8888, {96, 144}, {144, 96}, {}, 3},
    {"upside down, enlarged", sim::kNv12, sim::kXrgb8888, {96, 64}, {144, 96}, {}, 2},
};

bool HasPlanes(uint32_t format) { return format == sim::kNv12 || format == sim::kP010; }

/// Smooth waves of luma and chroma, which survive scaling to any size, and one sharp edge.
template <typename Device>
sim::SurfaceHandle Paint(Device& device, const Look& look) {
    const auto [width, height] = look.size;
    // The size on the screen before the video is rotated.
    const std::array upright{look.shown[look.quarters % 2], look.shown[1 - look.quarters % 2]};
    const sim::SurfaceHandle picture =
        device.CreateSurface({.width = uint32_t(width), .height = uint32_t(height), .format = look.film});
    const auto view = device.View(picture);
    const float edge = float(upright[0]) * 2 / 45;  // near the upper left corner, where x + y is this
    // The value at a pixel of the video. The waves have the same length on the screen, however it's scaled.
    const auto at = [&](float x, float y, float phase) {
        const float across = x * float(upright[0]) / float(width),
                    down = y * float(upright[1]) / float(height);
        return 120 + 40 * std::sin(0.9f * across + phase) + 30 * std::cos(0.7f * down + 2 * phase) +
               (across + down > edge ? 20 : -20);
    };
    // In a row of chroma, Cb and Cr alternate. Both belong to the same two pixels, and have waves of their
    // own.
    const auto chromaAt = [&](int x, int y) {
        const float phase = x % 2 ? 2.f : 1.f;
        return std::byte(int(at(float(x & ~1), float(y), phase) / 2 + 64));
    };
    const size_t bytes = look.film == sim::kP010 ? 2 : 1;  // of a sample, the upper one last
    for (int y = 0; y < height; ++y) {
        const auto row = view.Row(0, uint32_t(y));
        for (int x = 0; x < width; ++x) {
            const auto luma = std::byte(int(at(float(x), float(y), 0)));
            if (look.film == sim::kYuy2) {
                row[2 * size_t(x)] = luma;
                row[2 * size_t(x) + 1] = chromaAt(x, y);
            } else {
                row[bytes * size_t(x) + bytes - 1] = luma;
            }
        }
        if (!HasPlanes(look.film) || y % 2 != 0) continue;
        const auto chroma = view.Row(1, uint32_t(y) / 2);
        for (int x = 0; x < width; ++x) chroma[bytes * size_t(x) + bytes - 1] = chromaAt(x, y);
    }
    return picture;
}

class Player9 {
public:
    explicit Player9(sim::Testbed& bed) : device_(bed.OpenDx9()) {}

    auto Show(const Look& look, sim::SurfaceHandle picture, const sim::SurfaceDescription& size,
              const HostRect& place) {
        const sim::SurfaceHandle window = device_.CreateSurface(size);
        sim::VideoBlitter blitter(device_, window,
                                  {.guid = &processor::kProgressive,
                                   .video = {.width = uint32_t(look.size[0]),
                                             .height = uint32_t(look.size[1]),
                                             .format = look.film},
                                   .targetFormat = look.window});
        // The format says that the video is progressive, in studio range (2 from bit 12 on) and BT.709 (1
        // from bit 15 on).
        const HostVideoSample sample{
            .endTime = 400,
            .format = static_cast<uint32_t>(HostSampleFormat::Progressive) | 2 << 12 | 1 << 15,
            .resource = picture.resource,
            .source = {0, 0, look.size[0], look.size[1]},
            .destination = place};
        // The background is black, as V, U, Y and alpha.
        EXPECT_EQ(blitter.Blit({sample}, {.target = {0, 0, int32_t(size.width), int32_t(size.height)},
                                          .background = {0x8000, 0x8000, 0x1000, 0xFFFF}}),
                  0u);
        return window;
    }
    sim::Dx9Device& Device() { return device_; }
    void End() {}  ///< nothing to do, as each video has a processor of its own

private:
    sim::Dx9Device& device_;
};

class Player11 {
public:
    explicit Player11(sim::Testbed& bed) : device_(bed.OpenDx11()) {}

    auto Show(const Look& look, sim::SurfaceHandle picture, const sim::SurfaceDescription& size,
              const HostRect& place) {
        using Table = DxxFunctionTable;
        constexpr uint32_t kRgb = 0, kBt709 = 8;
        const HostRect source{0, 0, look.size[0], look.size[1]};
        // One processor shows all videos, until `End`. The content that it's created for is only a hint.
        if (!composer_)
            composer_.emplace(device_, mmd::DxxProcessorContent{.inputWidth = 1920, .inputHeight = 1080});
        composer_->Set(&Table::SetOutputColorSpace, look.spaces              ? (*look.spaces)[1]
                                                    : HasPlanes(look.window) ? kBt709
                                                                             : kRgb);
        // The video is stream 0. After the stream, a 1 switches the value on.
        composer_->Set(&Table::SetColorSpace, 0u, look.spaces ? (*look.spaces)[0] : kBt709);
        composer_->Set(&Table::SetSourceRect, 0u, 1, &source);
        composer_->Set(&Table::SetDestinationRect, 0u, 1, &place);
        composer_->Set(&Table::SetRotation, 0u, 1, look.quarters);
        const sim::SurfaceHandle window = device_.CreateSurface(size);
        const std::vector pictures{composer_->Input(picture)};
        EXPECT_EQ(composer_->Blit(composer_->Output(window), pictures), 0u);
        return window;
    }
    sim::Dx11Device& Device() { return device_; }
    void End() { composer_.reset(); }

private:
    sim::Dx11Device& device_;
    std::optional<sim::StreamComposer> composer_{};
};

/// The components of a pixel, from 0 to 255. For planar formats luma only.
std::array<float, 3> At(std::span<const std::byte> row, uint32_t format, int x) {
    if (format == sim::kNv12) return {float(row[size_t(x)])};
    if (format == sim::kYuy2) {
        const size_t pair = 4 * size_t(x / 2);
        return {float(row[2 * size_t(x)]), float(row[pair + 1]), float(row[pair + 3])};
    }
    uint32_t word = 0;
    std::memcpy(&word, &row[4 * size_t(x)], sizeof(word));
    const bool isDeep = format == sim::kRgb2101010;
    std::array<float, 3> parts{};
    for (size_t i = 0; i < 3; ++i)
        parts[i] = isDeep ? float(word >> 10 * i & 1023) / 1023 * 255 : float(word >> 8 * i & 255);
    return parts;
}

/// Shows the video with its corner at `left`, `top` in a window that is too small for it. Returns the
/// greatest difference from `whole`, the window in which it is fully visible.
template <typename Player>
float DifferenceAtPosition(Player& player, const Look& look, sim::SurfaceHandle picture,
                           sim::SurfaceHandle whole, int left, int top) {
    constexpr uint32_t kWidth = 128, kHeight = 80;
    const auto [width, height] = look.shown;
    const sim::SurfaceHandle window =
        player.Show(look, picture, {.width = kWidth, .height = kHeight, .format = look.window},
                    {left, top, left + width, top + height});
    const auto seen = player.Device().View(window), wanted = player.Device().View(whole);
    float furthest = 0;
    for (int y = std::max(top, 0); y < std::min(top + height, int(kHeight)); ++y)
        for (int x = std::max(left, 0); x < std::min(left + width, int(kWidth)); ++x) {
            const auto is = At(seen.Row(0, uint32_t(y)), look.window, x),
                       was = At(wanted.Row(0, uint32_t(y - top + kMargin)), look.window, x - left + kMargin);
            for (size_t i = 0; i < is.size(); ++i) furthest = std::max(furthest, std::fabs(is[i] - was[i]));
        }
    player.Device().DestroySurface(window);
    return furthest;
}

template <typename Player>
void ExpectSamePixelsAtEdges(const sim::Chip& chip, std::span<const Look> looks, int places) {
    sim::Testbed bed({.chip = chip});
    Player player(bed);
    for (const Look& look : looks) {
        const sim::SurfaceHandle picture = Paint(player.Device(), look);
        const auto [width, height] = look.shown;
        const sim::SurfaceHandle whole = player.Show(look, picture,
                                                     {.width = uint32_t(width + 2 * kMargin),
                                                      .height = uint32_t(height + 2 * kMargin),
                                                      .format = look.window},
                                                     {kMargin, kMargin, kMargin + width, kMargin + height});
        // Move the video over the left and upper edge, then over the right and lower edge.
        // Two of these pixels share a chroma sample, so the video moves by two pixels.
        const int step = look.window == sim::kNv12 || look.window == sim::kYuy2 ? 2 : 1;
        for (int i = 0; i < places; ++i) {
            constexpr float kMost = 3;  // greatest difference that rounding explains, in 8-bit steps
            const int way = step * (1 + i);
            // The video's upper left corner, in a window of 128 x 80 pixels.
            const std::pair<int, int> corners[] = {{-way, -2 * step},
                                                   {(128 - width + way) / step * step, 80 - height + way}};
            for (const auto& [left, top] : corners)
                EXPECT_LE(DifferenceAtPosition(player, look, picture, whole, left, top), kMost)
                    << look.name << " at " << left << ',' << top;
        }
    }
}

/// `MMD_SLIDING_FILMS` sets by how many pixels the videos are moved.
TEST(VideosAcrossWindowEdges, ShowTheSamePixelsAsFullyVisibleOnes) {
    const char* const wanted = std::getenv("MMD_SLIDING_FILMS");
    const int places = wanted ? std::atoi(wanted) : 2;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE("GPU " + std::to_string(chip.family));
        ExpectSamePixelsAtEdges<Player9>(chip, kLooks, places);
        ExpectSamePixelsAtEdges<Player9>(chip, kPackedLooks, places);
        ExpectSamePixelsAtEdges<Player11>(chip, kLooks, places);
        ExpectSamePixelsAtEdges<Player11>(chip, kHdrLooks, places);
        ExpectSamePixelsAtEdges<Player11>(chip, kRotatedLooks, places);
    }
}

/// Plays videos of many sizes and formats, each in a new player, and closes them.
template <typename Player>
void ExpectMemoryReleased(const sim::Chip& chip) {
    constexpr int kPlayers = 50;
    // The settings switch on stabilisation, which needs memory of its own: the first one replaces the user's
    // choices by settings.
    sim::Testbed bed(
        {.chip = chip, .settings = {{"QMXNextVideoSettings_NA", "1"}, {"CameraShake_ENABLE_DEF", "1"}}});
    Player player(bed);
    /// The bytes of GPU memory that are allocated.
    const auto held = [&] {
        uint64_t bytes = 0;
        for (const sim::Memory::Pin& block : bed.gpu.GetMemory().All()) bytes += block->bytes.size();
        return bytes;
    };
    std::mt19937 random(chip.family);
    /// A random even number.
    const auto pick = [&](int least, int most) {
        return (least + static_cast<int>(random() % static_cast<uint32_t>(most - least))) / 2 * 2;
    };
    uint64_t afterOne = 0;
    for (int i = 0; i < kPlayers; ++i) {
        Look look = kLooks[random() % std::size(kLooks)];
        look.size = {pick(16, 900), pick(16, 900)};
        look.shown = {pick(16, 500), pick(16, 500)};
        const sim::SurfaceHandle picture = Paint(player.Device(), look);
        const sim::SurfaceHandle window =
            player.Show(look, picture, {.width = 300, .height = 300, .format = look.window},
                        {20, 20, 20 + look.shown[0], 20 + look.shown[1]});
        player.End();
        player.Device().DestroySurface(window);
        player.Device().DestroySurface(picture);
        // The first player leaves what the device keeps for all later ones.
        if (i == 0) afterOne = held();
    }
    constexpr uint64_t kTables = 1 << 20;  // filter tables, which the device keeps
    EXPECT_LE(held(), afterOne + kTables);
}

TEST(ClosedVideoPlayers, ReleaseTheirGpuMemory) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        SCOPED_TRACE("GPU " + std::to_string(chip.family));
        ExpectMemoryReleased<Player9>(chip);
        ExpectMemoryReleased<Player11>(chip);
    }
}

}  // namespace
}  // namespace mmd::films_in_windows_test
