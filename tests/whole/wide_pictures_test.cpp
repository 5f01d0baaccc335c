#include <cmath>
#include <cstdlib>
#include <gtest/gtest.h>
#include <optional>
#include <ostream>

#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "whole/random_film.h"

// Pictures up to the largest sizes that GPUs support, in all formats and in any order on one device. Each one
// must look as any correct filter would show it.

namespace mmd::wide_pictures_test {
namespace {

constexpr int kLargestSide = 16384;

/// A video, and how it is shown.
struct Shown {
    RandomVideo film{};
    int width = 0, height = 0;  ///< of the window
    uint32_t window = sim::kXrgb8888;
    bool isInterlaced = false;
    double greyOfLight = 188;  ///< the 8-bit value for half of the linear light
};

std::ostream& operator<<(std::ostream& out, const Shown& shown) {
    return out << "format " << shown.film.format << ", " << shown.film.width << 'x' << shown.film.height
               << (shown.isInterlaced ? ", interlaced," : "") << " on " << shown.width << 'x' << shown.height
               << " of format " << shown.window << ", rotated by quarters: " << shown.film.place.quarters;
}

bool IsRgb(uint32_t format) { return format == sim::kXrgb8888 || format == sim::kArgb8888; }

/// Compares pixels all over the window, its edges included, with the expected colours.
template <typename Device>
void Check(Device& device, const Shown& shown, sim::SurfaceHandle window) {
    constexpr int kPlaces = 24;  // in each direction
    const RandomVideo& film = shown.film;
    const auto [across, down] = film.place.Steps();
    // The greatest error that filtering explains: pixels repeat beyond an edge, chroma samples lie between
    // the pixels, and fields lack every other line. Luma and chroma have different edges, so red may change
    // there where only green did.
    const auto blurOf = [&](size_t part, size_t side, double steps, uint32_t pixels) {
        const Color slopes{film.colors[0][side], film.colors[1][side], film.colors[2][side]};
        const double own = slopes[part], luma = IsRgb(film.format) ? own : film.codes.LumaOf(slopes);
        return 255 * (std::abs(luma) + std::abs(own - luma)) * 2 * (steps + 1 + shown.isInterlaced) / pixels;
    };
    // A grid of pixels, from edge to edge.
    for (int i = 0; i < kPlaces * kPlaces; ++i) {
        const int x = i % kPlaces * (shown.width - 1) / (kPlaces - 1),
                  y = i / kPlaces * (shown.height - 1) / (kPlaces - 1);
        const auto row = device.View(window).Row(0, static_cast<uint32_t>(y));
        const auto [u, v] = film.place.PointOf(x + 0.5, y + 0.5);
        Color wanted = film.At(u, v), is{};
        if (film.format == kHalfFloats) wanted.fill(shown.greyOfLight / 255.0);
        if (shown.window == sim::kNv12) {  // the video is grey then
            // only luma is compared
            is[0] = (std::to_integer<int>(row[static_cast<size_t>(x)]) - 16) / 219.0;
            is[1] = is[2] = is[0];
        } else {
            // in memory: blue, green, red
            for (size_t part = 0; part < 3; ++part)
                is[2 - part] = std::to_integer<int>(row[4 * static_cast<size_t>(x) + part]) / 255.0;
        }
        for (size_t part = 0; part < 3; ++part) {
            const double blur = film.format == kHalfFloats ? 0
                                                           : blurOf(part, 1, across, film.width) +
                                                                 blurOf(part, 2, down, film.height);
            constexpr int kRounded = 5;  // difference that rounding explains, in 8-bit steps
            if (std::abs(is[part] - wanted[part]) * 255 <= kRounded + blur) continue;
            ADD_FAILURE() << shown << ", at " << x << ',' << y << ": " << 255 * is[part] << " for "
                          << 255 * wanted[part];
            return;
        }
    }
}

class Device9 {
public:
    explicit Device9(const sim::Chip& chip) : bed_({.chip = chip}) {}

    void Show(const Shown& shown) {
        const sim::SurfaceHandle picture = shown.film.MakePicture(device_),
                                 window =
                                     device_.CreateSurface({.width = static_cast<uint32_t>(shown.width),
                                                            .height = static_cast<uint32_t>(shown.height),
                                                            .format = shown.window});
        sim::VideoBlitter blitter(
            device_, window,
            {.guid = shown.isInterlaced ? &processor::kBob : &processor::kProgressive,
             .video = {.width = shown.film.width, .height = shown.film.height, .format = shown.film.format},
             .targetFormat = shown.window});
        const auto kind =
            shown.isInterlaced ? HostSampleFormat::EvenFieldFirst : HostSampleFormat::Progressive;
        // The format also says studio range (2 from bit 12 on) and BT.709 (1 from bit 15 on).
        const HostVideoSample sample{.endTime = 400,
                                     .format = static_cast<uint32_t>(kind) | 2 << 12 | 1 << 15,
                                     .resource = picture.resource,
                                     .source = shown.film.place.source,
                                     .destination = shown.film.place.destination};
        // The background is black, as V, U, Y and alpha.
        EXPECT_EQ(blitter.Blit({sample}, {.target = shown.film.place.destination,
                                          .background = {0x8000, 0x8000, 0x1000, 0xFFFF}}),
                  0u)
            << shown;
        Check(device_, shown, window);
        device_.DestroySurface(picture);
        device_.DestroySurface(window);
    }

private:
    sim::Testbed bed_;
    sim::Dx9Device& device_ = bed_.OpenDx9();
};

class Device11 {
public:
    // Half of the linear light is 188 after the transfer function of a display. Some GPUs have no programs
    // that convert it, and show 128.
    explicit Device11(const sim::Chip& chip)
        : greyOfLight_(chip.family == 125 || chip.family == 135 ? 128 : 188), bed_({.chip = chip}) {}

    void Show(Shown shown) {
        shown.greyOfLight = greyOfLight_;
        using Table = DxxFunctionTable;
        constexpr uint32_t kRgb = 0, kLinear = 1, kBt709 = 8;  // colour spaces
        const uint32_t space = shown.film.format == kHalfFloats ? kLinear
                               : IsRgb(shown.film.format)       ? kRgb
                                                                : kBt709;
        composer_.Set(&Table::SetOutputColorSpace, shown.window == sim::kNv12 ? kBt709 : kRgb);
        // Stream 0 is the video. After the stream, a 1 switches the value on.
        composer_.Set(&Table::SetColorSpace, 0u, space);
        composer_.Set(&Table::SetFrameFormat, 0u, uint32_t{shown.isInterlaced});
        composer_.Set(&Table::SetSourceRect, 0u, 1, &shown.film.place.source);
        composer_.Set(&Table::SetDestinationRect, 0u, 1, &shown.film.place.destination);
        composer_.Set(&Table::SetRotation, 0u, 1, shown.film.place.quarters);
        const sim::SurfaceHandle window =
            device_.CreateSurface({.width = static_cast<uint32_t>(shown.width),
                                   .height = static_cast<uint32_t>(shown.height),
                                   .format = shown.window});
        const std::vector pictures{composer_.Input(shown.film.MakePicture(device_))};
        EXPECT_EQ(composer_.Blit(composer_.Output(window), pictures), 0u) << shown;
        Check(device_, shown, window);
    }

private:
    const double greyOfLight_;
    sim::Testbed bed_;
    sim::Dx11Device& device_ = bed_.OpenDx11();
    // The content that a processor is created for is only a hint: this one shows all videos.
    sim::StreamComposer composer_{device_, {.frameFormat = 1, .inputWidth = 1920, .inputHeight = 1080}};
};

/// A random size with at most `pixels` pixels.
std::array<int, 2> SizeUpTo(RandomVideoMaker& maker, double pixels) {
    // An even length. Short and long ones are equally likely: each doubling has the same chance.
    const auto pick = [&](double most) {
        const double side = std::exp2(std::log2(most) * maker.Pick(1001) / 1000);
        return std::clamp(static_cast<int>(side / 2) * 2, 2, kLargestSide);
    };
    // Half of the pictures have a side from 2000 to 16384. The other side is limited by the number of pixels.
    const int longer = maker.Pick(2) == 0 ? pick(kLargestSide) : 2 * (1000 + maker.Pick(7193)),
              other = pick(std::min<double>(kLargestSide, pixels / longer));
    return maker.Pick(2) == 0 ? std::array{longer, other} : std::array{other, longer};
}

/// Chooses a random video and window, both with at most `pixels` pixels.
Shown MakeShown(RandomVideoMaker& maker, bool isDx11, double pixels) {
    constexpr uint32_t kFormats9[] = {sim::kXrgb8888, sim::kArgb8888, sim::kNv12, sim::kYuy2},
                       kFormats11[] = {sim::kArgb8888, kHalfFloats, sim::kNv12, sim::kYuy2, sim::kP010};
    Shown shown;
    RandomVideo& film = shown.film;
    // Only the colours of this video are used. Its size and rectangles are replaced by larger ones.
    film = maker.Make(isDx11 ? maker.OneOf(kFormats11) : maker.OneOf(kFormats9), 128, 96);
    const auto [width, height] = SizeUpTo(maker, pixels);
    film.width = static_cast<uint32_t>(width), film.height = static_cast<uint32_t>(height);
    film.codes = kBt709Codes;
    if (film.format == sim::kNv12 || film.format == sim::kP010) film.codes.siting = VideoCoding::Siting::Left;
    std::tie(shown.width, shown.height) = [&] {
        const auto [across, down] = SizeUpTo(maker, pixels);
        // Most pictures are downscaled both horizontally and vertically.
        return maker.Pick(3) == 0 ? std::pair(across, down)
                                  : std::pair(std::max(width / (1 + maker.Pick(9)), 1),
                                              std::max(height / (1 + maker.Pick(9)), 1));
    }();
    if (isDx11 && maker.Pick(4) == 0) film.place.quarters = static_cast<uint32_t>(maker.Pick(4));
    const bool isRgb = IsRgb(film.format) || film.format == kHalfFloats;
    shown.isInterlaced =
        !isRgb && height % 4 == 0 && maker.Pick(4) == 0;  // 4:2:0 needs four lines for two fields
    if (film.format != kHalfFloats && maker.Pick(4) == 0) {
        shown.window = sim::kNv12;
        shown.width = (shown.width + 1) / 2 * 2, shown.height = (shown.height + 1) / 2 * 2;
        film.colors[1] = film.colors[2] = film.colors[0];  // grey, as only luma is compared there
    }
    // Along sides of few pixels, colours would depend on the filter, so they don't change there.
    constexpr int kFew = 16;
    for (auto& [middle, x, y] : film.colors) {
        const bool isTurned = film.place.IsTurned();
        if (std::min(width, isTurned ? shown.height : shown.width) < kFew) x = 0;
        if (std::min(height, isTurned ? shown.width : shown.height) < kFew) y = 0;
    }
    film.place.source = {0, 0, width, height};
    film.place.destination = {0, 0, shown.width, shown.height};
    return shown;
}

template <typename Device>
void ShowMany(const sim::Chip& chip, uint32_t seed, int count, double pixels) {
    RandomVideoMaker maker(seed);
    Device device(chip);
    for (int i = 0; i < count; ++i) device.Show(MakeShown(maker, std::is_same_v<Device, Device11>, pixels));
}

/// `MMD_WIDE_PICTURES` adds so many seeds, with larger pictures.
TEST(VideosOfExtremeSizes, KeepTheirColorsWhenScaled) {
    constexpr int kPictures = 15;
    const char* const wanted = std::getenv("MMD_WIDE_PICTURES");
    const int more = wanted ? std::atoi(wanted) : 0;
    for (int seed = 0; seed <= more; ++seed)
        for (const sim::Chip& chip : sim::kChipOfEachFamily) {
            SCOPED_TRACE("GPU " + std::to_string(chip.family) + ", seed " + std::to_string(seed));
            const double pixels = seed == 0 ? 2e5 : 4e6;                        // at most, of a picture
            const auto own = 1000 * static_cast<uint32_t>(seed) + chip.family;  // another seed for each GPU
            ShowMany<Device9>(chip, own, kPictures, pixels);
            ShowMany<Device11>(chip, own, kPictures, pixels);
        }
}

}  // namespace
}  // namespace mmd::wide_pictures_test
