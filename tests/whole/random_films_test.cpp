#include <cstring>
#include <gtest/gtest.h>
#include <ostream>
#include <vector>

#include "mmd/composition_records.h"
#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "support/composing_application.h"
#include "whole/random_film.h"

// Videos of all kinds on each GPU, through each interface of the library: the result must match the public
// standards.

namespace mmd::random_films_test {
namespace {

constexpr int kWidth = 128, kHeight = 96, kText = 12;
constexpr HostRect kWhole{0, 0, kWidth, kHeight}, kCorner{kWidth - kText, kHeight - kText, kWidth, kHeight};

/// The interfaces and outputs through which a video reaches the display.
enum class Way : uint8_t { Blit9, BlitUnderText9, Composed9, Alone11, UnderText11, TenBits11, PqOutput11 };

/// A video, and how it is shown.
struct Shown {
    sim::Chip chip{};
    Way way{};
    RandomVideo film{};
    uint32_t space = 0;  ///< the video's colour space, as Direct3D 11 numbers them

    bool IsDx11() const { return way >= Way::Alone11; }
};

/// The shown pixels, row by row.
using Picture = std::vector<Color>;

/// The window's pixels as red, green and blue from 0 to 1.
template <typename Device>
Picture Read(Device& device, sim::SurfaceHandle screen, bool hasTenBits) {
    Picture picture;
    for (uint32_t y = 0; y < kHeight; ++y)
        for (size_t x = 0; x < kWidth; ++x) {
            uint32_t pixel = 0;
            std::memcpy(&pixel, &device.View(screen).Row(0, y)[4 * x], sizeof(pixel));
            if (hasTenBits)
                picture.push_back({(pixel & 0x3FF) / 1023.0, (pixel >> 10 & 0x3FF) / 1023.0,
                                   (pixel >> 20 & 0x3FF) / 1023.0});
            else
                picture.push_back(
                    {(pixel >> 16 & 0xFF) / 255.0, (pixel >> 8 & 0xFF) / 255.0, (pixel & 0xFF) / 255.0});
        }
    return picture;
}

Picture Blit9(const Shown& shown) {
    sim::Testbed bed({.chip = shown.chip});
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
    // Range and matrix, as the format word of a sample has them.
    const VideoCoding& codes = shown.film.codes;
    const uint32_t range = codes.isFull ? 1 : 2, matrix = codes.red == kBt709Codes.red ? 1 : 2;
    std::vector<HostVideoSample> samples{
        {.endTime = 400,
         .format = static_cast<uint32_t>(HostSampleFormat::Progressive) | range << 12 | matrix << 15,
         .resource = shown.film.MakePicture(device).resource,
         .source = shown.film.place.source,
         .destination = shown.film.place.destination}};
    // A graphics layer makes the library take another way. What its corner shows isn't compared.
    if (shown.way == Way::BlitUnderText9)
        samples.push_back(
            {.endTime = 400,
             .format = static_cast<uint32_t>(HostSampleFormat::Overlay),
             .resource =
                 device.CreateSurface({.width = kText, .height = kText, .format = sim::kAyuv}).resource,
             .source = {0, 0, kText, kText},
             .destination = kCorner});
    sim::VideoBlitter blitter(device, screen);
    // The background is black, as V, U, Y and alpha.
    EXPECT_EQ(blitter.Blit(samples, {.target = kWhole, .background = {0x8000, 0x8000, 0x1000, 0xFFFF}}), 0u);
    return Read(device, screen, /*hasTenBits=*/false);
}

Picture Compose9(const Shown& shown) {
    sim::Testbed bed({.chip = shown.chip});
    sim::Dx9Device& device = bed.OpenDx9();
    ComposingApplication app(device);
    EXPECT_TRUE(app.Open());
    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
    const auto toRecord = [](const HostRect& rect) {
        return CompositionRect{rect.left, rect.top, rect.right, rect.bottom};
    };
    CompositionStreams streams;
    streams.count = 1;
    // A surface of 1 means that it's in the list that `Show` gets. The matrix is 1 for BT.601, and 2 for
    // BT.709.
    streams.views[0][0] = {.flags = CompositionStream::kHasColors,
                           .surface = 1,
                           .source = toRecord(shown.film.place.source),
                           .destination = toRecord(shown.film.place.destination),
                           .matrix = shown.film.codes.red == kBt709Codes.red ? 2u : 1u};
    EXPECT_TRUE(app.Show(screen, {0, 0, kWidth, kHeight}, streams, {shown.film.MakePicture(device)}));
    return Read(device, screen, /*hasTenBits=*/false);
}

Picture Show11(const Shown& shown) {
    using Table = DxxFunctionTable;
    sim::Testbed bed({.chip = shown.chip});
    sim::Dx11Device& device = bed.OpenDx11();
    sim::StreamComposer composer(device, {.inputWidth = kWidth, .inputHeight = kHeight});
    const bool isPq = shown.way == Way::PqOutput11, hasTenBits = isPq || shown.way == Way::TenBits11;
    const sim::SurfaceHandle screen = device.CreateSurface(
        {.width = kWidth, .height = kHeight, .format = hasTenBits ? sim::kRgb2101010 : sim::kArgb8888});
    constexpr uint32_t kRgb = 0, kPq = 12;  // colour spaces, as Direct3D 11 numbers them
    composer.Set(&Table::SetOutputColorSpace, isPq ? kPq : kRgb);
    // Stream 0 is the video, stream 1 the layer in the corner. After the stream, a 1 switches the value on.
    composer.Set(&Table::SetColorSpace, 0u, shown.space);
    const VideoPlacement& place = shown.film.place;
    composer.Set(&Table::SetSourceRect, 0u, 1, &place.source);
    composer.Set(&Table::SetDestinationRect, 0u, 1, &place.destination);
    composer.Set(&Table::SetRotation, 0u, 1, place.quarters);
    std::vector pictures{composer.Input(shown.film.MakePicture(device))};
    if (shown.way == Way::UnderText11) {
        composer.Set(&Table::SetDestinationRect, 1u, 1, &kCorner);
        pictures.push_back(composer.Input(
            device.CreateSurface({.width = kText, .height = kText, .format = sim::kArgb8888})));
    }
    EXPECT_EQ(composer.Blit(composer.Output(screen), pictures), 0u);
    return Read(device, screen, hasTenBits);
}

Picture Show(const Shown& shown) {
    if (shown.IsDx11()) return Show11(shown);
    return shown.way == Way::Composed9 ? Compose9(shown) : Blit9(shown);
}

/// The colour that the standards demand at the centre of a pixel.
Color WantedAt(const Shown& shown, int x, int y) {
    const auto [across, down] = shown.film.place.PointOf(x + 0.5, y + 0.5);
    Color color = shown.film.At(across, down);
    if (shown.way != Way::PqOutput11) return color;
    // On an HDR output, the video's white has the brightness that white of SDR has there.
    constexpr double kWhite = 80;  // cd/m2
    for (double& part : color) part = kWhite * light_formulas::LightOfVideo(part);
    color = light_formulas::Mix(light_formulas::kBt709ToWide, color);
    for (double& part : color) part = light_formulas::NitsToPq(part);
    return color;
}

/// The errors of a shown picture, in 8-bit steps: of the worst component of a pixel, and of the component
/// with the greatest mean.
struct Difference {
    double worst = 0, mean = 0;

    double rounded = 0.7;  ///< greatest mean that rounding explains

    bool IsVisible() const { return worst > 5 || mean > rounded; }
};

/// Compares the pixels whose filters read nothing outside the source rectangle.
Difference Compare(const Shown& shown, const Picture& picture) {
    constexpr double kTaps = 4;  // greatest reach of a filter, in pixels
    const auto& [from, to, quarters] = shown.film.place;
    const auto [across, down] = shown.film.place.Steps();
    const double edge = kTaps * std::max(across, 1.0), line = kTaps * std::max(down, 1.0);
    // Rounding to eight bits for Y, Cb and Cr leaves small errors that cancel out. There are two exceptions,
    // as halves are rounded up: two packed lines that come to share their chroma, and a source rectangle that
    // begins between two pixels with one chroma sample.
    Difference difference;
    const bool hasPlanes = shown.way == Way::Composed9 || shown.way == Way::TenBits11;
    const bool sharesLines = shown.film.format == sim::kYuy2 && hasPlanes;
    if (sharesLines || (hasPlanes && from.left % 2 != 0)) difference.rounded = 1.2;
    Color sum{};
    int count = 0;
    // Skip pixels near the source rectangle's edge, and the layer in the corner.
    for (int y = std::max(to.top, 0); y < std::min(to.bottom, kHeight); ++y)
        for (int x = std::max(to.left, 0); x < std::min(to.right, kWidth); ++x) {
            const auto [u, v] = shown.film.place.PointOf(x + 0.5, y + 0.5);
            const bool isAtEdge = u < from.left + edge || u > from.right - edge || v < from.top + line ||
                                  v > from.bottom - line;
            if (isAtEdge || (x >= kCorner.left && y >= kCorner.top)) continue;
            const Color &is = picture[static_cast<size_t>(y * kWidth + x)], wanted = WantedAt(shown, x, y);
            ++count;
            for (size_t i = 0; i < 3; ++i) {
                sum[i] += 255 * (is[i] - wanted[i]);
                difference.worst = std::max(difference.worst, 255 * std::abs(is[i] - wanted[i]));
            }
        }
    for (const double part : sum)
        difference.mean = std::max(difference.mean, std::abs(part) / std::max(count, 1));
    return difference;
}

/// Known deviations of the library. Remove a row once its videos are right; never add one.
struct Known {
    const char* what;
    bool (*concerns)(const Shown&);
};
constexpr Known kKnown[] = {
    {"when composition changes the transfer function, it assumes that of desktops",
     [](const Shown& shown) { return shown.way == Way::PqOutput11 && shown.chip.family < 130; }},
};

/// Chooses a random interface and a random video that it can show.
Shown MakeShown(RandomVideoMaker& maker, const sim::Chip& chip) {
    constexpr Way kWays[] = {Way::Blit9,       Way::BlitUnderText9, Way::Composed9, Way::Alone11,
                             Way::UnderText11, Way::TenBits11,      Way::PqOutput11};
    // NV12, the most frequent format, is chosen twice as often as the others.
    constexpr uint32_t kFormats9[] = {sim::kNv12, sim::kNv12, sim::kYuy2, sim::kXrgb8888},
                       kFormats11[] = {sim::kNv12, sim::kP010, sim::kYuy2};
    struct Space {
        uint32_t number;
        VideoCoding codes;
    };
    using enum VideoCoding::Siting;
    // Numbers of Direct3D 11: 5 to 7 are BT.601, 8 is BT.709.
    constexpr Space kSpaces[] = {{5, {.isFull = true}},
                                 {6, {.siting = Left}},
                                 {7, {.isFull = true, .siting = Left}},
                                 {8, {.red = 0.2126, .blue = 0.0722, .siting = Left}}};
    Shown shown{.chip = chip, .way = maker.OneOf(kWays)};
    // The composition interface takes no RGB video.
    const int formats = shown.way == Way::Composed9 ? 3 : 4;
    const uint32_t format = shown.IsDx11() ? maker.OneOf(kFormats11) : kFormats9[maker.Pick(formats)];
    shown.film = maker.Make(format, kWidth, kHeight);
    VideoCoding& codes = shown.film.codes;
    if (shown.IsDx11()) {
        const Space& space = maker.OneOf(kSpaces);
        shown.space = space.number;
        codes = space.codes;
        if (maker.Pick(3) == 0) shown.film.place.quarters = static_cast<uint32_t>(maker.Pick(4));
    } else {
        codes = maker.Pick(2) == 0 ? kBt601Codes : kBt709Codes;
        // A quarter of the videos has full range, but composed ones always have studio range.
        codes.isFull = shown.way != Way::Composed9 && maker.Pick(4) == 0;
        if (format == sim::kNv12) codes.siting = Left;  // the default where no siting is signalled
    }
    // These GPUs have no programs that convert transfer functions.
    const bool changesLight = chip.family != 125 && chip.family != 135;
    if (shown.way == Way::PqOutput11 && !changesLight) shown.way = Way::UnderText11;
    return shown;
}

std::ostream& operator<<(std::ostream& out, const Shown& shown) {
    const auto& [from, to, quarters] = shown.film.place;
    const auto tell = [&](const HostRect& part) {
        out << part.left << ',' << part.top << " to " << part.right << ',' << part.bottom;
    };
    constexpr const char* kNames[] = {"Direct3D 9 blit",
                                      "Direct3D 9 blit under a graphics layer",
                                      "Direct3D 9 composed",
                                      "Direct3D 11 alone",
                                      "Direct3D 11 under a graphics layer",
                                      "Direct3D 11 on ten bits",
                                      "Direct3D 11 on an output of PQ"};
    out << "GPU " << shown.chip.family << ", " << kNames[static_cast<size_t>(shown.way)] << ", format "
        << shown.film.format << ", space " << shown.space << ", red " << shown.film.codes.red
        << (shown.film.codes.isFull ? ", full" : "") << ", " << shown.film.width << 'x' << shown.film.height
        << ", ";
    tell(from);
    out << " on ";
    tell(to);
    return out << ", rotated by quarters: " << quarters;
}

TEST(DisplayedColors, MatchThePublicStandards) {
    constexpr int kFilms = 120;
    // How many videos show each known deviation.
    std::array<int, std::size(kKnown)> differences{};
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        RandomVideoMaker maker(1);
        for (int i = 0; i < kFilms; ++i) {
            const Shown shown = MakeShown(maker, chip);
            const Difference difference = Compare(shown, Show(shown));
            const auto* const known =
                std::ranges::find_if(kKnown, [&](const Known& each) { return each.concerns(shown); });
            if (known != std::end(kKnown))
                differences[static_cast<size_t>(known - kKnown)] += difference.IsVisible();
            else
                EXPECT_FALSE(difference.IsVisible())
                    << shown << ": " << difference.worst << " at most, " << difference.mean << " all over";
        }
    }
    for (size_t i = 0; i < differences.size(); ++i)
        EXPECT_GT(differences[i], 0) << "this deviation is gone, so its row can be removed: "
                                     << kKnown[i].what;
}

/// Before these two ways convert a video to RGB, they resample its chroma to the siting that the GPU prefers.
/// If all halves were rounded up there, whole videos would be off by up to one 8-bit step in one direction.
TEST(DisplayedColors, AreNotShiftedByChromaResampling) {
    constexpr double kMost = 0.15;  // mean difference in 8-bit steps; other rounding cancels out nearly
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146})
        for (const uint32_t format : {sim::kNv12, sim::kP010})
            for (const Way way : {Way::Composed9, Way::TenBits11}) {
                RandomVideoMaker maker(3);
                for (int i = 0; i < 6; ++i) {
                    Shown shown{.chip = chip, .way = way, .film = maker.Make(format, kWidth, kHeight)};
                    if (shown.IsDx11()) shown.space = 6;  // BT.601 in studio range
                    shown.film.codes.siting = VideoCoding::Siting::Left;
                    EXPECT_LT(Compare(shown, Show(shown)).mean, kMost) << shown;
                }
            }
}

/// Downscaling must not shift colours in one direction either. Two lines of a YUY2 video then share their
/// chroma: if all halves were rounded up, the whole video would be off by up to one 8-bit step.
TEST(DisplayedColors, AreNotShiftedByDownscaling) {
    constexpr double kMost = 0.25;  // mean difference in 8-bit steps
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const uint32_t format : {sim::kNv12, sim::kYuy2})
            for (const double size : {0.93, 0.5}) {  // of the video's own size
                RandomVideoMaker maker(5);
                for (int i = 0; i < 4; ++i) {
                    Shown shown{.chip = chip, .way = Way::Blit9, .film = maker.Make(format, kWidth, kHeight)};
                    if (format == sim::kNv12) shown.film.codes.siting = VideoCoding::Siting::Left;
                    const auto width = static_cast<int>(shown.film.width),
                               height = static_cast<int>(shown.film.height);
                    shown.film.place = {.source = {0, 0, width, height},
                                        .destination = {0, 0, static_cast<int>(width * size),
                                                        static_cast<int>(height * size)}};
                    EXPECT_LT(Compare(shown, Show(shown)).mean, kMost) << shown;
                }
            }
}

/// White stays white also on ten-bit outputs, where full-range videos reach the highest code value.
TEST(DisplayedColors, WhiteStaysWhiteOnTenBitOutputs) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t space : {5u, 7u, 8u})  // colour spaces, two of them in full range
            for (const HostRect& place : {HostRect{0, 0, 64, 48}, {0, 0, 40, 30}, {0, 0, 100, 80}}) {
                Shown shown{.chip = chip, .way = Way::TenBits11, .space = space};
                shown.film = {.format = sim::kNv12, .width = 64, .height = 48};
                shown.film.codes.isFull = space != 8;
                shown.film.place = {{0, 0, 64, 48}, place};
                for (auto& color : shown.film.colors) color = {1, 0, 0};  // white all over
                const Picture picture = Show(shown);
                // Red, green and blue of a pixel that all three rectangles cover.
                for (const double part : picture[size_t{15} * kWidth + 20])
                    EXPECT_NEAR(255 * part, 255, 0.3) << shown;
            }
}

/// The colour that the video's samples stand for, as not every colour can be coded exactly.
Color HeldBy(const RandomVideo& film) {
    const VideoCoding& codes = film.codes;
    // Full-range ten-bit samples go up to 1023.
    const bool isDeep = film.format == sim::kP010;
    const double steps = isDeep ? 1020 : 255, grey = isDeep ? 512 : 128,
                 unit = isDeep ? (codes.isFull ? 1023 : 1020) / 255.0 : 1;
    Color yuv = codes.ToYuv(film.At(0, 0));
    for (double& part : yuv) part = std::round(part * steps);
    const double luma = codes.isFull ? yuv[0] / unit / 255 : (yuv[0] / unit - 16) / 219;
    const double range = unit * (codes.isFull ? 255 : 224);
    const double red = luma + (yuv[2] - grey) / range * (2 - 2 * codes.red),
                 blue = luma + (yuv[1] - grey) / range * (2 - 2 * codes.blue);
    const double green = (luma - codes.red * red - codes.blue * blue) / (1 - codes.red - codes.blue);
    return {std::clamp(red, 0.0, 1.0), std::clamp(green, 0.0, 1.0), std::clamp(blue, 0.0, 1.0)};
}

/// Outputs show the nearest colour to that of the video.
TEST(DisplayedColors, AreTheNearestToThoseOfTheVideo) {
    constexpr int kFilms = 15;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        RandomVideoMaker maker(2);
        for (int i = 0; i < kFilms; ++i) {
            Shown shown = MakeShown(maker, chip);
            if (shown.way == Way::PqOutput11 || shown.film.format == sim::kXrgb8888) continue;
            // One random colour all over, which is compared in the middle of the visible part.
            for (auto& color : shown.film.colors) color = {0.01 * maker.Pick(101), 0, 0};
            // These interfaces first convert a full-range video to studio range, in eight bits.
            const bool isRoundedTwice =
                shown.film.codes.isFull && (shown.way == Way::BlitUnderText9 || shown.way == Way::TenBits11);
            const Color held = HeldBy(shown.film);
            const Picture picture = Show(shown);
            const HostRect& place = shown.film.place.destination;
            const int x = (std::max(place.left, 0) + std::min(place.right, kWidth)) / 2,
                      y = (std::max(place.top, 0) + std::min(place.bottom, kHeight)) / 2;
            const Color& seen = picture[static_cast<size_t>(y * kWidth + x)];
            // The nearest colour is at most half an 8-bit step away, and a little is left to the GPU's
            // filters.
            for (size_t part = 0; part < 3; ++part)
                EXPECT_NEAR(255 * seen[part], 255 * held[part], isRoundedTwice ? 1.8 : 0.6) << shown;
        }
    }
}

}  // namespace
}  // namespace mmd::random_films_test
