#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <limits>

#include "module/device_services.h"
#include "support/light_formulas.h"
#include "videoproc/features/hdr/hdr_blit.h"
#include "videoproc/scaling/debug_text.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::hdr_test {
namespace {

using namespace light_formulas;
using programs::TransferFunction;

/// A colour in P010: ten-bit luma, U and V.
struct TenBits {
    std::array<int, 3> codes{};

    static TenBits Of(const Color& rgb) {
        const double y = 0.2627 * rgb[0] + 0.678 * rgb[1] + 0.0593 * rgb[2];
        const auto whole = [](double value) { return static_cast<int>(std::lround(value)); };
        return {{whole(64 + 876 * y), whole(512 + 896 * (rgb[2] - y) / 1.8814),
                 whole(512 + 896 * (rgb[0] - y) / 1.4746)}};
    }
    Color Rgb() const {
        const double y = (codes[0] - 64) / 876.0, u = (codes[1] - 512) / 896.0, v = (codes[2] - 512) / 896.0;
        const double red = y + 1.4746 * v, blue = y + 1.8814 * u;
        const auto clamp = [](double value) { return std::clamp(value, 0.0, 1.0); };
        return {clamp(red), clamp((y - 0.2627 * red - 0.0593 * blue) / 0.678), clamp(blue)};
    }
};

/// Greys from the darkest on, colours, and highlights, in nits.
std::vector<Color> PatchesInNits() {
    std::vector<Color> patches;
    for (const double grey :
         {0.0, 0.01, 0.1, 1.0, 5.0, 20.0, 50.0, 80.0, 100.0, 203.0, 500.0, 1000.0, 2000.0, 4000.0})
        patches.push_back({grey, grey, grey});
    for (const double light : {20.0, 203.0})
        for (const Color& color :
             {Color{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}, {0, 1, 1}, {1, 0, 1}, {0.6, 0.35, 0.2}})
            patches.push_back({light * color[0], light * color[1], light * color[2]});
    return patches;
}

constexpr uint32_t kPatch = 16;

struct HdrBed : PictureBed {
    using PictureBed::PictureBed;

    OwnedSurface MakeP010(const std::vector<TenBits>& patches) {
        const auto count = static_cast<uint32_t>(patches.size());
        OwnedSurface picture = Make(kPatch * count, kPatch, SurfaceFormat::P010);
        for (uint32_t y = 0; y < kPatch; ++y)
            for (uint32_t x = 0; x < kPatch * count; ++x) {
                const auto& [luma, u, v] = patches[x / kPatch].codes;
                Store(*picture, 0, x, y, luma << 6);
                if (y % 2 == 0) Store(*picture, 1, x, y / 2, (x % 2 == 0 ? u : v) << 6);
            }
        return picture;
    }
    void Store(const VideoSurface& surface, size_t plane, uint32_t x, uint32_t y, int value) {
        const auto row = Row(surface, plane, y);
        row[2 * x] = std::byte(value);
        row[2 * x + 1] = std::byte(value >> 8);
    }
    int LoadWord(const VideoSurface& surface, size_t plane, uint32_t x, uint32_t y) {
        return At(surface, plane, 2 * x, y) | At(surface, plane, 2 * x + 1, y) << 8;
    }
};

constexpr PictureColors kWidePq{PictureColors::Matrix::Bt2020, true, TransferFunction::Pq};
constexpr PictureColors kPlain{PictureColors::Matrix::Bt709};

/// The expected colour on an SDR display, from 0 to 1.
Color ShownOf(const TenBits& sample, TransferFunction curve, double darkest, double brightest, double most) {
    Color light = sample.Rgb();
    if (curve == TransferFunction::Hlg) {
        light = HlgToNits(light);
    } else {
        for (double& part : light)
            part = curve == TransferFunction::Pq ? PqToNits(part) : 80 * LightOfVideo(part);
    }
    if (curve != TransferFunction::Sdr) {
        const double greatest = std::max({light[0], light[1], light[2], 1e-9});
        const double factor = MapTone(greatest, darkest, brightest, most) / greatest;
        for (double& part : light) part *= factor;
    }
    light = Mix(kWideToBt709, light);
    for (double& part : light)
        part = VideoOf(std::clamp(part / (curve == TransferFunction::Sdr ? 80 : most), 0.0, 1.0));
    return light;
}

std::vector<TenBits> PatchesOf(TransferFunction curve) {
    std::vector<TenBits> patches;
    for (Color color : PatchesInNits()) {
        for (double& part : color)
            part = curve == TransferFunction::Pq ? NitsToPq(part) : std::pow(std::min(part / 1000, 1.0), 0.4);
        patches.push_back(TenBits::Of(color));
    }
    return patches;
}

Color Bt709Of(const Color& rgb) {
    const double y = 0.2126 * rgb[0] + 0.7152 * rgb[1] + 0.0722 * rgb[2];
    return {16 + 219 * y, 128 + 224 * (rgb[2] - y) / 1.8556, 128 + 224 * (rgb[0] - y) / 1.5748};
}

struct FilterBed : HdrBed {
    using HdrBed::HdrBed;

    /// Tone-maps a picture to an SDR display, by its metadata.
    void Convert(VideoSurface& source, VideoSurface& target, const PictureColors& colors,
                 const HdrMetadata* stream = nullptr, const PictureColors& targetColors = kPlain) {
        const Settings& settings = SettingsOf(device);
        EXPECT_EQ(filter.Run({.target = &target,
                              .source = &source,
                              .to = WholeRect(target),
                              .from = WholeRect(source),
                              .sourceColors = colors,
                              .targetColors = targetColors,
                              .stream = ChooseStreamMetadata(settings, stream, source.GetFormat()),
                              .display = ChooseDisplayMetadata(settings, nullptr, SurfaceFormat::XRGB8888),
                              .fitsColors = true,
                              .keepsTones = colors.curve == TransferFunction::Sdr}),
                  Status::Ok);
    }
    /// In 8-bit steps: red, green and blue, or luma, U and V.
    Color At(const VideoSurface& picture, uint32_t x, uint32_t y) {
        const auto byte = [&](size_t plane, uint32_t column, uint32_t row) {
            return double(PictureBed::At(picture, plane, column, row));
        };
        switch (picture.GetFormat()) {
            case SurfaceFormat::NV12:
                return {byte(0, x, y), byte(1, x / 2 * 2, y / 2), byte(1, x / 2 * 2 + 1, y / 2)};
            case SurfaceFormat::P010:
                return {LoadWord(picture, 0, x, y) / 256.0, LoadWord(picture, 1, x / 2 * 2, y / 2) / 256.0,
                        LoadWord(picture, 1, x / 2 * 2 + 1, y / 2) / 256.0};
            default: return {byte(0, 4 * x + 2, y), byte(0, 4 * x + 1, y), byte(0, 4 * x, y)};
        }
    }

    HdrCombinedFilter filter{device};
};

TEST(HdrCombinedFilter, ShowsAllLightOnPlainDisplays) {
    constexpr SurfaceFormat kTargets[] = {SurfaceFormat::XRGB8888, SurfaceFormat::NV12, SurfaceFormat::P010};
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        FilterBed bed(chip);
        const bool isThere = chip.family == 130 || chip.family >= 141;
        ASSERT_EQ(HdrCombinedFilter::IsAvailable(bed.device), isThere) << chip.family;
        if (!isThere) continue;
        for (const TransferFunction curve :
             {TransferFunction::Sdr, TransferFunction::Pq, TransferFunction::Hlg}) {
            const std::vector<TenBits> patches = PatchesOf(curve);
            const OwnedSurface source = bed.MakeP010(patches);
            for (const SurfaceFormat format : kTargets) {
                const bool isRgb = format == SurfaceFormat::XRGB8888;
                for (const uint32_t divisor : {1u, 2u, isRgb ? 16u : 4u}) {
                    const OwnedSurface target =
                        bed.Make(source->GetWidth() / divisor, kPatch / divisor, format);
                    bed.Convert(*source, *target, {PictureColors::Matrix::Bt2020, true, curve});
                    for (uint32_t i = 0; i < patches.size(); ++i) {
                        const bool isHlg = curve == TransferFunction::Hlg;
                        Color shown = ShownOf(patches[i], curve, isHlg ? 0.05 : 0, isHlg ? 1000 : 4000, 80);
                        shown =
                            isRgb ? Color{255 * shown[0], 255 * shown[1], 255 * shown[2]} : Bt709Of(shown);
                        const Color is =
                            bed.At(*target, (i * kPatch + kPatch / 2) / divisor, kPatch / divisor / 2);
                        for (size_t part = 0; part < 3; ++part)
                            EXPECT_NEAR(is[part], shown[part], 1)
                                << "family " << chip.family << ", curve " << int(curve) << ", format "
                                << uint32_t(format) << ", 1/" << divisor << ", patch " << i << ", part "
                                << part;
                    }
                }
            }
        }
    }
}

/// Converts a half float, except for subnormal numbers.
double HalfOf(int bits) {
    const double value = std::ldexp(1 + (bits & 0x3FF) / 1024.0, (bits >> 10 & 0x1F) - 15);
    return (bits & 0x8000) != 0 ? -value : value;
}

/// HDR displays get linear light, or values of their transfer function.
TEST(HdrBlit, ShowsLightOnBrightDisplays) {
    constexpr PictureColors kHlg{PictureColors::Matrix::Bt2020, true, TransferFunction::Hlg};
    constexpr PictureColors kLinear{PictureColors::Matrix::Bt709, false, TransferFunction::Linear},
        kPqRgb{PictureColors::Matrix::Bt2020, false, TransferFunction::Pq};
    constexpr double kMost = 500;
    struct Case {
        sim::Chip chip;
        PictureColors colors;
        uint32_t divisor;
    };
    std::vector<Case> cases;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip142, sim::kChip143, sim::kChip146})
        for (const PictureColors& colors : {kWidePq, kHlg})
            for (const uint32_t divisor : {1u, 2u, 16u}) cases.push_back({chip, colors, divisor});
    for (const auto& [chip, colors, divisor] : cases) {
        // Separate passes, where they exist, give the same result.
        const bool isInSteps = colors.curve == TransferFunction::Pq;
        FilterBed bed(sim::HostDescription{.chip = chip,
                                           .settings = {{"HDREnableCombinedFilter", isInSteps ? "0" : "1"}}});
        const bool isHlg = colors.curve == TransferFunction::Hlg;
        const std::vector<TenBits> patches = PatchesOf(colors.curve);
        const OwnedSurface source = bed.MakeP010(patches);
        const uint32_t width = source->GetWidth() / divisor, height = kPatch / divisor;
        const OwnedSurface deep = bed.Make(width, height, SurfaceFormat::RGB2101010),
                           light = bed.Make(width, height, SurfaceFormat::R16G16B16A16F);
        HdrBlit blit(bed.device);
        const auto show = [&](VideoSurface& target, const PictureColors& as) {
            const HdrDescriptions descriptions{colors, as};
            EXPECT_TRUE(blit.IsNeeded(target, *source, descriptions));
            EXPECT_EQ(blit.Run(target, *source, WholeRect(target), WholeRect(*source), descriptions),
                      Status::Ok);
        };
        show(*deep, kPqRgb);
        show(*light, kLinear);
        for (uint32_t i = 0; i < patches.size(); ++i) {
            SCOPED_TRACE(testing::Message()
                         << chip.family << ", HLG " << isHlg << ", 1/" << divisor << ", patch " << i);
            Color wanted = patches[i].Rgb();
            if (isHlg) {
                wanted = HlgToNits(wanted);
            } else {
                for (double& part : wanted) part = PqToNits(part);
            }
            const double greatest = std::max({wanted[0], wanted[1], wanted[2], 1e-9});
            const double mapped = MapTone(greatest, isHlg ? 0.05 : 0, isHlg ? 1000 : 4000, kMost);
            for (double& part : wanted) part *= mapped / greatest;
            const uint32_t x = (i * kPatch + kPatch / 2) / divisor, y = height / 2;
            const int packed = bed.LoadWord(*deep, 0, 2 * x, y) | bed.LoadWord(*deep, 0, 2 * x + 1, y) << 16;
            for (int part = 0; part < 3; ++part)
                EXPECT_NEAR(packed >> 10 * part & 0x3FF,
                            1023 * NitsToPq(std::clamp(wanted[size_t(part)], 0.0, kMost)), 4)
                    << "code " << part;
            const Color narrow = Mix(kWideToBt709, wanted);
            for (uint32_t part = 0; part < 3; ++part) {
                const double is = HalfOf(bed.LoadWord(*light, 0, 4 * x + part, y));
                const double share = std::clamp(narrow[part], 0.0, kMost) / 80;
                EXPECT_NEAR(is, share, 0.01 + 0.02 * share) << "light " << part;
            }
        }
    }
}

/// A stream must not be shown with the transfer function of an earlier one.
TEST(HdrCombinedFilter, FollowsStreamsThatChange) {
    FilterBed bed(sim::kChip141);
    const double nits = 900;
    const std::vector<TenBits> grey{TenBits::Of({NitsToPq(nits), NitsToPq(nits), NitsToPq(nits)})};
    const OwnedSurface source = bed.MakeP010(grey),
                       target = bed.Make(kPatch, kPatch, SurfaceFormat::XRGB8888);
    for (const double brightest : {1000.0, 4000.0, 10000.0, 1000.0}) {
        const HdrMetadata stream{.range = {0, static_cast<float>(brightest)}};
        bed.Convert(*source, *target, kWidePq, &stream);
        EXPECT_NEAR(bed.At(*target, 8, 8)[1],
                    255 * ShownOf(grey[0], TransferFunction::Pq, 0, brightest, 80)[1], 1)
            << brightest;
    }
}

/// The separate passes for developers can't downscale as much as the combined filter does.
TEST(HdrBlit, ShrinksPicturesToNearlyNothing) {
    HdrBed bed(sim::HostDescription{.chip = sim::kChip130, .settings = {{"HDREnableCombinedFilter", "0"}}});
    const double code = NitsToPq(40);
    const OwnedSurface source = bed.MakeP010(std::vector(8, TenBits::Of({code, code, code})));
    for (const uint32_t width : {1u, 2u, 4u}) {
        const OwnedSurface target = bed.Make(width, kPatch, SurfaceFormat::XRGB8888);
        EXPECT_EQ(HdrBlit(bed.device)
                      .Run(*target, *source, WholeRect(*target), WholeRect(*source), {kWidePq, kPlain}),
                  Status::Ok)
            << width;
    }
}

/// Applications confuse units, or pass uninitialised memory as metadata.
TEST(HdrMetadata, IsIgnoredWhereNoScreenIsLikeThat) {
    constexpr float kNone = std::numeric_limits<float>::quiet_NaN();
    const PictureBed bed;
    const Settings& settings = SettingsOf(bed.device);
    constexpr struct {
        LuminanceRange told, used;
    } kCases[]{{{0.005f, 1000}, {0.005f, 1000}},
               {{1.5f, 300}, {1.5f, 300}},
               {{0, 0}, {0, 4000}},
               {{500, 4000}, {0, 4000}},
               {{50, 1000}, {0, 1000}},
               {{0, 10'000'000}, {0, 10'000}},
               {{1000, 0.05f}, {0, 4000}},
               {{0, 1}, {0, 4000}},
               {{kNone, kNone}, {0, 4000}},
               {{-1, 600}, {0, 600}}};
    for (const auto& [told, used] : kCases) {
        const HdrMetadata metadata{.range = told};
        EXPECT_EQ(ChooseStreamMetadata(settings, &metadata, SurfaceFormat::P010).range, used)
            << told.least << " to " << told.most;
    }
    constexpr ColorPrimaries kPurple{{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}, {0.3f, 0.2f}};
    const HdrMetadata purple{kPurple, {0, 500}};
    EXPECT_EQ(ChooseDisplayMetadata(settings, &purple, SurfaceFormat::P010).primaries.white[1], 0.329f);
}

/// Also for displays with a high black level, a brighter input never gives a darker output.
TEST(TransferCurves, NeverFall) {
    for (const LuminanceRange& display : {LuminanceRange{0, 80}, {20, 10'000}, {2, 1000}})
        for (const LuminanceRange& made : {LuminanceRange{0, 4000}, {2, 1000}, {0, 100}}) {
            const CurveTable tones = MakeToneCurve(made, display);
            for (size_t i = 1; i < tones.size(); ++i)
                ASSERT_GE(tones[i], tones[i - 1] - 1e-6f) << display.most << ", " << made.most << ", " << i;
        }
}

/// Bright bars next to the source rectangle don't bleed in.
TEST(HdrBlit, ShowsNothingBesideThePart) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        FilterBed bed(chip);
        const OwnedSurface source = bed.MakeP010({TenBits{{200, 512, 512}}, TenBits{{900, 600, 400}}}),
                           target = bed.Make(3 * kPatch, kPatch, SurfaceFormat::P010);
        const SurfaceRect film{0, 0, kPatch, kPatch};
        EXPECT_EQ(HdrBlit(bed.device).Run(*target, *source, WholeRect(*target), film, {kWidePq, kWidePq}),
                  Status::Ok);
        for (uint32_t x = 0; x < 3 * kPatch; ++x) {
            EXPECT_NEAR(bed.At(*target, x, 8)[0], 50, 0.5) << chip.family << ", column " << x;
            EXPECT_NEAR(bed.At(*target, x, 8)[1], 128, 0.5) << chip.family << ", column " << x;
        }
    }
}

/// Ten-bit RGB and half floats are converted to luma and chroma.
TEST(HdrCombinedFilter, TakesRgb) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        FilterBed bed(chip);
        const OwnedSurface deep = bed.Make(kPatch, kPatch, SurfaceFormat::RGB2101010),
                           light = bed.Make(kPatch, kPatch, SurfaceFormat::R16G16B16A16F),
                           target = bed.Make(kPatch, kPatch, SurfaceFormat::NV12);
        // 60 % red, 40 % green and 20 % blue, which a picture without a conversion keeps.
        const uint32_t packed = 614 | 409 << 10 | 205 << 20;
        for (uint32_t y = 0; y < kPatch; ++y)
            for (uint32_t x = 0; x < 4 * kPatch; ++x)
                bed.Row(*deep, 0, y)[x] = std::byte(packed >> x % 4 * 8);
        bed.Convert(*deep, *target, kPlain);
        const Color wanted = Bt709Of({0.6, 0.4, 0.2}), is = bed.At(*target, 8, 8);
        for (size_t part = 0; part < 3; ++part) EXPECT_NEAR(is[part], wanted[part], 1) << part;

        // 80 nits, of a peak brightness of 4,000.
        for (uint32_t y = 0; y < kPatch; ++y)
            for (uint32_t x = 0; x < 8 * kPatch; ++x)
                bed.Row(*light, 0, y)[x] = std::byte(x % 2 == 0 ? 0 : 0x3C);
        bed.Convert(*light, *target, {PictureColors::Matrix::Bt709, false, TransferFunction::Linear});
        EXPECT_NEAR(bed.At(*target, 8, 8)[0], 16 + 219 * VideoOf(MapTone(80, 0, 4000, 80) / 80), 1);
    }
}

/// Chroma that changes from column to column isn't shifted.
TEST(HdrCombinedFilter, KeepsChromaInPlace) {
    constexpr uint32_t kWidth = 160, kStep = 2;
    for (const ChromaSiting siting : {ChromaSiting::Middle, ChromaSiting::Left}) {
        FilterBed bed(sim::kChip146);
        const OwnedSurface planes = bed.Make(kWidth, kPatch, SurfaceFormat::P010),
                           rgb = bed.Make(kWidth, kPatch, SurfaceFormat::RGB2101010),
                           target = bed.Make(kWidth, kPatch, SurfaceFormat::P010);
        for (VideoSurface* const surface : {planes.get(), target.get()}) surface->SetChromaSiting(siting);
        for (uint32_t y = 0; y < kPatch; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                bed.Store(*planes, 0, x, y, 500 << 6);
                const int chroma = x % 2 == 0 ? 430 + static_cast<int>(kStep * x / 2) : 512;
                if (y % 2 == 0) bed.Store(*planes, 1, x, y / 2, chroma << 6);
                const uint32_t packed = 500 | 500 << 10 | (300 + kStep * x) << 20;
                bed.Store(*rgb, 0, 2 * x, y, static_cast<int>(packed & 0xFFFF));
                bed.Store(*rgb, 0, 2 * x + 1, y, static_cast<int>(packed >> 16));
            }
        const auto chromaAt = [&](uint32_t x) { return bed.LoadWord(*target, 1, x, 4) / 64.0; };
        bed.Convert(*planes, *target, kPlain);
        for (uint32_t x = 10; x < kWidth - 10; x += 2)
            EXPECT_NEAR(chromaAt(x), 430 + kStep * x / 2.0, 0.3) << siting.right << ", column " << x;
        bed.Convert(*rgb, *target, kPlain);
        for (uint32_t x = 10; x < kWidth - 10; x += 2) {
            const double blue = 300 + kStep * (x + (siting == ChromaSiting::Middle ? 0.5 : 0));
            EXPECT_NEAR(chromaAt(x), 512 + 896 * (blue - 500) / 1023 / 2, 0.3)
                << siting.right << ", column " << x;
        }
    }
}

/// The blit chooses the conversion that a stream needs, in one pass or in several.
TEST(HdrBlit, FollowsSettingsAndDescriptions) {
    using Settings = decltype(sim::HostDescription::settings);
    const double nits = 203;
    const std::vector<TenBits> grey{TenBits::Of({NitsToPq(nits), NitsToPq(nits), NitsToPq(nits)})};
    const auto shownWith = [&](const Settings& settings) {
        FilterBed bed(sim::HostDescription{.chip = sim::kChip130, .settings = settings});
        const OwnedSurface source = bed.MakeP010(grey),
                           target = bed.Make(kPatch, kPatch, SurfaceFormat::XRGB8888);
        HdrBlit blit(bed.device);
        const HdrDescriptions descriptions{.source = kWidePq, .target = kPlain};
        EXPECT_TRUE(blit.IsNeeded(*target, *source, descriptions));
        EXPECT_EQ(blit.Run(*target, *source, WholeRect(*target), WholeRect(*source), descriptions),
                  Status::Ok);
        return bed.At(*target, 8, 8)[1];
    };
    const double mapped = 255 * ShownOf(grey[0], TransferFunction::Pq, 0, 4000, 80)[1];
    EXPECT_NEAR(shownWith({}), mapped, 1);
    EXPECT_NEAR(shownWith({{"HDREnableCombinedFilter", "0"}}), mapped, 1.5);
    EXPECT_NEAR(shownWith({{"HDREnableCombinedFilter", "0"}, {"ToneMapper_Enable", "1"}}), mapped, 1.5);
    EXPECT_NEAR(shownWith({{"ToneMapper_Enable", "0"}}), 255, 0);
    // A picture without anything brighter needs less headroom above its grey.
    EXPECT_GT(
        shownWith({{"HDREnableCombinedFilter", "0"}, {"ToneMapper_Enable", "2"}, {"EnableVisualizer", "88"}}),
        mapped + 20);
    EXPECT_NEAR(shownWith({{"HDREnableCombinedFilter", "0"}, {"ToneMapper_Enable", "0"}}), 255, 0);
}

/// Developers who look at the single passes get the same picture as users.
TEST(HdrBlit, ShowsTheSameInSteps) {
    constexpr ColorPrimaries kNarrow{{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}, {0.3127f, 0.329f}},
        kWide{{0.708f, 0.292f}, {0.17f, 0.797f}, {0.131f, 0.046f}, {0.3127f, 0.329f}};
    const HdrMetadata plain{kNarrow, {0, 80}}, better{kNarrow, {0, 500}};
    constexpr PictureColors kWidePlain{PictureColors::Matrix::Bt2020, true};
    const std::vector<TenBits> patches = PatchesOf(TransferFunction::Pq);
    const auto shownWith = [&](const char* mode, const char* atOnce, const HdrDescriptions& descriptions,
                               SurfaceFormat format) {
        FilterBed bed(sim::HostDescription{.chip = sim::kChip130,
                                           .settings = {{"HDREnableCombinedFilter", atOnce},
                                                        {"HDRDisableCheckMetaData", "0"},
                                                        {"ToneMapper_Enable", mode}}});
        const OwnedSurface source = bed.MakeP010(patches),
                           target = bed.Make(source->GetWidth(), kPatch, format);
        EXPECT_EQ(
            HdrBlit(bed.device).Run(*target, *source, WholeRect(*target), WholeRect(*source), descriptions),
            Status::Ok);
        std::vector<Color> shown;
        for (uint32_t i = 0; i < patches.size(); ++i)
            shown.push_back(bed.At(*target, i * kPatch + kPatch / 2, kPatch / 2));
        return shown;
    };
    const struct {
        const char* mode;
        HdrDescriptions descriptions;
        SurfaceFormat format = SurfaceFormat::XRGB8888;
    } cases[] = {
        {"3", {kWidePq, kPlain, HdrMetadata{kWide, {0, 4000}}, plain}},
        {"3", {kWidePq, kPlain, HdrMetadata{kWide, {0, 4000}}, better}},
        {"3", {kWidePq, kPlain, HdrMetadata{kWide, {0, 400}}, better}},
        {"3", {kWidePlain, kPlain, HdrMetadata{kWide, {0, 400}}, better}},
        {"3", {kWidePq, kPlain, HdrMetadata{kWide, {0, 4000}}, plain}, SurfaceFormat::ABGR8888},
        // If metadata are required but missing, there is no tone mapping.
        {"1", {kWidePq, kPlain}},
        {"2", {kWidePq, kPlain}},
        {"3", {kWidePq, kPlain}},
    };
    for (const auto& [mode, descriptions, format] : cases) {
        const std::vector<Color> atOnce = shownWith(mode, "1", descriptions, format),
                                 inSteps = shownWith(mode, "0", descriptions, format);
        const double most = descriptions.stream ? descriptions.stream->range.most : 10000;
        for (size_t i = 0; i < atOnce.size(); ++i)
            for (size_t part = 0; part < 3 && PatchesInNits()[i][0] <= most; ++part)
                EXPECT_NEAR(atOnce[i][part], inSteps[i][part], 2)
                    << "mode " << mode << ", up to " << most << ", patch " << i << ", part " << part;
    }
}

/// A single blit object handles changing streams and displays, with the same result as a new one.
TEST(HdrBlit, FollowsStreamsAndDisplaysThatChange) {
    constexpr ColorPrimaries kNarrow{{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}, {0.3127f, 0.329f}},
        kWide{{0.708f, 0.292f}, {0.17f, 0.797f}, {0.131f, 0.046f}, {0.3127f, 0.329f}};
    const HdrMetadata dim{kWide, {0, 1000}}, bright{kWide, {0, 4000}}, plain{kNarrow, {0, 80}},
        better{kNarrow, {0, 500}}, wide{kWide, {0, 500}};
    constexpr PictureColors kHlg{PictureColors::Matrix::Bt2020, true, TransferFunction::Hlg},
        kWidePlain{PictureColors::Matrix::Bt2020, true};
    constexpr PictureColors kWideTarget{PictureColors::Matrix::Bt2020};
    const HdrDescriptions changes[] = {{kWidePq, kPlain, dim, plain},
                                       {kWidePq, kPlain, bright, plain},
                                       {kWidePq, kPlain, bright, better},
                                       {kWidePq, kWideTarget, bright, better},
                                       {kWidePq, kWideTarget, bright, wide},
                                       {kWidePlain, kPlain, dim, plain},
                                       {kHlg, kPlain, dim, better},
                                       {kWidePq, kPlain, dim, plain},
                                       {kWidePq, kPlain, {}, {}},
                                       {kWidePq, kPlain, dim, wide}};
    for (const bool isAtOnce : {true, false}) {
        FilterBed bed(sim::HostDescription{.chip = sim::kChip130,
                                           .settings = {{"HDREnableCombinedFilter", isAtOnce ? "1" : "0"}}});
        const std::vector<TenBits> patches = PatchesOf(TransferFunction::Pq);
        const OwnedSurface source = bed.MakeP010(patches),
                           target = bed.Make(source->GetWidth(), kPatch, SurfaceFormat::XRGB8888);
        const auto show = [&](HdrBlit& blit, const HdrDescriptions& descriptions) {
            EXPECT_EQ(blit.Run(*target, *source, WholeRect(*target), WholeRect(*source), descriptions),
                      Status::Ok);
            std::vector<Color> shown;
            for (uint32_t i = 0; i < patches.size(); ++i)
                shown.push_back(bed.At(*target, i * kPatch + kPatch / 2, kPatch / 2));
            return shown;
        };
        HdrBlit blit(bed.device);
        std::vector<Color> before;
        for (const HdrDescriptions& change : changes) {
            HdrBlit fresh(bed.device);
            const std::vector<Color> shown = show(blit, change);
            const ptrdiff_t place = &change - changes;
            EXPECT_EQ(shown, show(fresh, change)) << isAtOnce << ", change " << place;
            EXPECT_NE(shown, before) << isAtOnce << ", change " << place;
            before = shown;
        }
    }
}

/// The debug text about tone mapping appears only if that is a separate pass.
TEST(HdrBlit, TellsDevelopersWhatIsDoneToThePicture) {
    constexpr uint32_t kWidth = 480, kHeight = 330;
    constexpr PictureColors kWidePlain{PictureColors::Matrix::Bt2020, true};
    const struct {
        const char* atOnce;
        PictureColors colors;
        const char* text;
    } cases[] = {{"1", kWidePq, "HDR processing : Bypass"},
                 {"0", kWidePq, "HDR processing : tone+color mapping"},
                 {"0", kWidePlain, "HDR processing : clolor mapping only"}};
    for (const auto& [atOnce, colors, text] : cases) {
        FilterBed bed(sim::HostDescription{
            .chip = sim::kChip130,
            .settings = {{"HDREnableCombinedFilter", atOnce}, {"EnableVisualizer", "3"}}});
        const OwnedSurface black = bed.MakeP010({TenBits{{64, 512, 512}}}),
                           shown = bed.Make(kWidth, kHeight, SurfaceFormat::XRGB8888),
                           wanted = bed.Make(kWidth, kHeight, SurfaceFormat::XRGB8888);
        EXPECT_EQ(HdrBlit(bed.device)
                      .Run(*shown, *black, WholeRect(*shown), WholeRect(*black),
                           {.source = colors, .target = kPlain}),
                  Status::Ok);
        ASSERT_EQ(FillSurface(*wanted, 0xFF000000), Status::Ok);
        ASSERT_EQ(DrawDebugText(*wanted, text, {.x = 10, .y = 250}), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        for (uint32_t y = 250; y < 261; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                ASSERT_NEAR(bed.At(*shown, x, y)[0], bed.At(*wanted, x, y)[0], 3) << text << ", " << x;
    }
}

}  // namespace
}  // namespace mmd::hdr_test
