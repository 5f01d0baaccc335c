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
    std::array<int, 3> codes{};  ///< studio range: luma from 64 to 940, U and V from 64 to 960

    /// Converts a colour from 0 to 1 by the published factors of BT.2020.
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

/// Patches of grey, from black to highlights, and of colours, in nits.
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

constexpr uint32_t kPatch = 16;  // width and height of each patch of colour, in pixels

struct HdrBed : PictureBed {
    using PictureBed::PictureBed;

    /// A picture with these patches side by side.
    OwnedSurface MakeP010(const std::vector<TenBits>& patches) {
        const auto count = static_cast<uint32_t>(patches.size());
        OwnedSurface picture = Make(kPatch * count, kPatch, SurfaceFormat::P010);
        for (uint32_t y = 0; y < kPatch; ++y)
            for (uint32_t x = 0; x < kPatch * count; ++x) {
                const auto& [luma, u, v] = patches[x / kPatch].codes;
                Store(*picture, /*plane=*/0, x, y, luma << 6);
                if (y % 2 == 0) Store(*picture, /*plane=*/1, x, y / 2, (x % 2 == 0 ? u : v) << 6);
            }
        return picture;
    }
    /// Writes and reads a 16-bit value of a surface.
    void Store(const VideoSurface& surface, size_t plane, uint32_t x, uint32_t y, int value) {
        const auto row = Row(surface, plane, y);
        row[2 * x] = std::byte(value);
        row[2 * x + 1] = std::byte(value >> 8);
    }
    int LoadWord(const VideoSurface& surface, size_t plane, uint32_t x, uint32_t y) {
        return At(surface, plane, 2 * x, y) | At(surface, plane, 2 * x + 1, y) << 8;
    }
};

/// The colours of HDR video, and of what SDR displays show.
constexpr PictureColors kPqVideo{
    .matrix = PictureColors::Matrix::Bt2020, .isStudio = true, .curve = TransferFunction::Pq};
constexpr PictureColors kSdr{.matrix = PictureColors::Matrix::Bt709};
constexpr double kSdrPeak = 80;  // of SDR displays, in nits

// The luminance that a video counts as mastered for if it has no metadata, in nits: 0 to 4,000 for PQ, and
// 0.05 to 1,000 for HLG. The tests pass it to the published formula for tone mapping.

/// The expected colour on an SDR display, from 0 to 1. The video was mastered for `darkest` to `brightest`,
/// and the display has the peak luminance `most`, all in nits.
Color ShownOf(const TenBits& sample, TransferFunction curve, double darkest, double brightest, double most) {
    // From values of the transfer function to nits.
    Color light = sample.Rgb();
    if (curve == TransferFunction::Hlg) {
        light = HlgToNits(light);
    } else {
        for (double& component : light)
            component =
                curve == TransferFunction::Pq ? PqToNits(component) : kSdrPeak * LightOfVideo(component);
    }
    // The greatest component is tone-mapped, and the others keep their ratio to it.
    if (curve != TransferFunction::Sdr) {
        const double greatest = std::max({light[0], light[1], light[2], 1e-9});
        const double factor = MapTone(greatest, darkest, brightest, most) / greatest;
        for (double& component : light) component *= factor;
    }
    // From BT.2020 to the display's primaries and transfer function.
    light = Mix(kWideToBt709, light);
    for (double& component : light)
        component =
            VideoOf(std::clamp(component / (curve == TransferFunction::Sdr ? kSdrPeak : most), 0.0, 1.0));
    return light;
}

/// The patches in a video with this transfer function. Only PQ has their exact light. Others get similar
/// values, from which `ShownOf` then computes what to expect.
std::vector<TenBits> PatchesOf(TransferFunction curve) {
    std::vector<TenBits> patches;
    for (Color color : PatchesInNits()) {
        for (double& component : color)
            component = curve == TransferFunction::Pq ? NitsToPq(component)
                                                      : std::pow(std::min(component / 1000, 1.0), 0.4);
        patches.push_back(TenBits::Of(color));
    }
    return patches;
}

/// Converts RGB from 0 to 1 to 8-bit Y, U and V of BT.709, in studio range.
Color Bt709Of(const Color& rgb) {
    const double y = 0.2126 * rgb[0] + 0.7152 * rgb[1] + 0.0722 * rgb[2];
    return {16 + 219 * y, 128 + 224 * (rgb[2] - y) / 1.8556, 128 + 224 * (rgb[0] - y) / 1.5748};
}

struct FilterBed : HdrBed {
    using HdrBed::HdrBed;

    /// Tone-maps a picture to an SDR display, by the stream's metadata. The display has none, so it gets
    /// those of a usual SDR display, which XRGB8888 stands for, whatever format the target has.
    void Convert(VideoSurface& source, VideoSurface& target, const PictureColors& colors,
                 const HdrMetadata* stream = nullptr, const PictureColors& targetColors = kSdr) {
        const Settings& settings = SettingsOf(device);
        EXPECT_EQ(filter.Run({.target = &target,
                              .source = &source,
                              .to = WholeRect(target),
                              .from = WholeRect(source),
                              .sourceColors = colors,
                              .targetColors = targetColors,
                              .stream = ChooseStreamMetadata(settings, stream, source.GetFormat()),
                              .display = ChooseDisplayMetadata(settings, nullptr, SurfaceFormat::XRGB8888),
                              .fitsColors = true,  // maps the gamut, too
                              .keepsTones = colors.curve == TransferFunction::Sdr}),
                  Status::Ok);
    }
    /// The colour of a pixel in 8-bit steps: red, green and blue, or luma, U and V.
    Color At(const VideoSurface& picture, uint32_t x, uint32_t y) {
        const auto byte = [&](size_t plane, uint32_t column, uint32_t row) {
            return double(PictureBed::At(picture, plane, column, row));
        };
        switch (picture.GetFormat()) {
            case SurfaceFormat::NV12:
                return {byte(0, x, y), byte(1, x / 2 * 2, y / 2), byte(1, x / 2 * 2 + 1, y / 2)};
            case SurfaceFormat::P010:
                return {LoadWord(picture, /*plane=*/0, x, y) / 256.0,
                        LoadWord(picture, /*plane=*/1, x / 2 * 2, y / 2) / 256.0,
                        LoadWord(picture, /*plane=*/1, x / 2 * 2 + 1, y / 2) / 256.0};
            default: return {byte(0, 4 * x + 2, y), byte(0, 4 * x + 1, y), byte(0, 4 * x, y)};
        }
    }

    HdrCombinedFilter filter{device};
};

TEST(HdrToSdrFilter, ToneMapsPqAndHlgVideoByThePublishedFormulas) {
    constexpr SurfaceFormat kTargets[] = {SurfaceFormat::XRGB8888, SurfaceFormat::NV12, SurfaceFormat::P010};
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        FilterBed bed(chip);
        const bool isThere = chip.family == 130 || chip.family >= 141;  // the GPU has the filter's shader
        ASSERT_EQ(HdrCombinedFilter::IsAvailable(bed.device), isThere) << "GPU " << chip.family;
        if (!isThere) continue;
        for (const TransferFunction curve :
             {TransferFunction::Sdr, TransferFunction::Pq, TransferFunction::Hlg}) {
            const std::vector<TenBits> patches = PatchesOf(curve);
            const OwnedSurface source = bed.MakeP010(patches);
            for (const SurfaceFormat format : kTargets) {
                const bool isRgb = format == SurfaceFormat::XRGB8888;
                // By the divisor, the picture is downscaled: in RGB, down to a single pixel for each patch.
                for (const uint32_t divisor : {1u, 2u, isRgb ? 16u : 4u}) {
                    const OwnedSurface target =
                        bed.Make(source->GetWidth() / divisor, kPatch / divisor, format);
                    bed.Convert(*source, *target, {PictureColors::Matrix::Bt2020, /*isStudio=*/true, curve});
                    // The middle of each patch must have the expected colour, to an 8-bit step.
                    for (uint32_t i = 0; i < patches.size(); ++i) {
                        const bool isHlg = curve == TransferFunction::Hlg;
                        Color shown =
                            ShownOf(patches[i], curve, isHlg ? 0.05 : 0, isHlg ? 1000 : 4000, kSdrPeak);
                        shown =
                            isRgb ? Color{255 * shown[0], 255 * shown[1], 255 * shown[2]} : Bt709Of(shown);
                        const Color is =
                            bed.At(*target, (i * kPatch + kPatch / 2) / divisor, kPatch / divisor / 2);
                        for (size_t component = 0; component < 3; ++component)
                            EXPECT_NEAR(is[component], shown[component], 1)
                                << "GPU " << chip.family << ", curve " << int(curve) << ", format "
                                << uint32_t(format) << ", 1/" << divisor << ", patch " << i << ", component "
                                << component;
                    }
                }
            }
        }
    }
}

/// Converts a half float to a number. Subnormal ones aren't supported.
double HalfOf(int bits) {
    const double value = std::ldexp(1 + (bits & 0x3FF) / 1024.0, (bits >> 10 & 0x1F) - 15);
    return (bits & 0x8000) != 0 ? -value : value;
}

/// HDR displays take linear light as half floats, or ten-bit values of the PQ transfer function.
TEST(HdrConversion, KeepsLuminanceUpToThePeakOfAnHdrDisplay) {
    constexpr PictureColors kHlgVideo{PictureColors::Matrix::Bt2020, /*isStudio=*/true,
                                      TransferFunction::Hlg};
    constexpr PictureColors kLinearRgb{PictureColors::Matrix::Bt709, /*isStudio=*/false,
                                       TransferFunction::Linear},
        kPqRgb{PictureColors::Matrix::Bt2020, /*isStudio=*/false, TransferFunction::Pq};
    constexpr double kPeak = 500;  // of the display, in nits
    struct Case {
        sim::Chip chip;
        PictureColors colors;
        uint32_t divisor;  ///< by which the picture is downscaled
    };
    std::vector<Case> cases;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip142, sim::kChip143, sim::kChip146})
        for (const PictureColors& colors : {kPqVideo, kHlgVideo})
            for (const uint32_t divisor : {1u, 2u, 16u}) cases.push_back({chip, colors, divisor});
    for (const auto& [chip, colors, divisor] : cases) {
        // Setting 0 asks for separate passes instead of a single one. Both must give the same result.
        const bool isInSteps = colors.curve == TransferFunction::Pq;
        FilterBed bed(sim::HostDescription{.chip = chip,
                                           .settings = {{"HDREnableCombinedFilter", isInSteps ? "0" : "1"}}});
        const bool isHlg = colors.curve == TransferFunction::Hlg;
        const std::vector<TenBits> patches = PatchesOf(colors.curve);
        const OwnedSurface source = bed.MakeP010(patches);
        const uint32_t width = source->GetWidth() / divisor, height = kPatch / divisor;
        const OwnedSurface deep = bed.Make(width, height, SurfaceFormat::RGB2101010),
                           light = bed.Make(width, height, SurfaceFormat::R16G16B16A16F);
        // Shows the video twice: as ten-bit PQ, and as linear light.
        HdrBlit blit(bed.device);
        const auto show = [&](VideoSurface& target, const PictureColors& as) {
            const HdrDescriptions descriptions{colors, as};
            EXPECT_TRUE(blit.IsNeeded(target, *source, descriptions));
            EXPECT_EQ(blit.Run(target, *source, WholeRect(target), WholeRect(*source), descriptions),
                      Status::Ok);
        };
        show(*deep, kPqRgb);
        show(*light, kLinearRgb);
        for (uint32_t i = 0; i < patches.size(); ++i) {
            SCOPED_TRACE(testing::Message() << "GPU " << chip.family << (isHlg ? ", HLG" : ", PQ") << ", 1/"
                                            << divisor << ", patch " << i);
            // Expected, in nits: the video's light, tone-mapped to the peak of the display.
            Color wanted = patches[i].Rgb();
            if (isHlg) {
                wanted = HlgToNits(wanted);
            } else {
                for (double& component : wanted) component = PqToNits(component);
            }
            const double greatest = std::max({wanted[0], wanted[1], wanted[2], 1e-9});
            const double mapped = MapTone(greatest, isHlg ? 0.05 : 0, isHlg ? 1000 : 4000, kPeak);
            for (double& component : wanted) component *= mapped / greatest;
            // Reads the middle of the patch. Each component has ten bits of a 32-bit value, red the lowest.
            const uint32_t x = (i * kPatch + kPatch / 2) / divisor, y = height / 2;
            const int packed = bed.LoadWord(*deep, /*plane=*/0, 2 * x, y) |
                               bed.LoadWord(*deep, /*plane=*/0, 2 * x + 1, y) << 16;
            for (int component = 0; component < 3; ++component)
                EXPECT_NEAR(packed >> 10 * component & 0x3FF,
                            1023 * NitsToPq(std::clamp(wanted[size_t(component)], 0.0, kPeak)), 4)
                    << "PQ value of component " << component;
            // Linear light has the primaries of BT.709, and 1 stands for 80 nits.
            const Color narrow = Mix(kWideToBt709, wanted);
            for (uint32_t component = 0; component < 3; ++component) {
                const double is = HalfOf(bed.LoadWord(*light, /*plane=*/0, 4 * x + component, y));
                const double share = std::clamp(narrow[component], 0.0, kPeak) / kSdrPeak;
                EXPECT_NEAR(is, share, 0.01 + 0.02 * share) << "linear light of component " << component;
            }
        }
    }
}

/// A video must not be shown with the tone curve of an earlier one.
TEST(HdrToSdrFilter, AdaptsWhenTheMasteringLuminanceChanges) {
    FilterBed bed(sim::kChip141);
    const double nits = 900;
    const std::vector<TenBits> grey{TenBits::Of({NitsToPq(nits), NitsToPq(nits), NitsToPq(nits)})};
    const OwnedSurface source = bed.MakeP010(grey),
                       target = bed.Make(kPatch, kPatch, SurfaceFormat::XRGB8888);
    // The peak luminance of the displays that the videos were mastered on, in nits.
    for (const double brightest : {1000.0, 4000.0, 10000.0, 1000.0}) {
        const HdrMetadata stream{.range = {0, static_cast<float>(brightest)}};
        bed.Convert(*source, *target, kPqVideo, &stream);
        constexpr size_t kGreen = 1;  // as red and blue, in a grey
        EXPECT_NEAR(bed.At(*target, 8, 8)[kGreen],
                    255 * ShownOf(grey[0], TransferFunction::Pq, /*darkest=*/0, brightest, kSdrPeak)[kGreen],
                    1)
            << "mastered for " << brightest << " nits";
    }
}

/// The separate passes for developers, which the setting asks for, can't downscale as much at once as the
/// combined filter does.
TEST(HdrConversion, CanDownscaleToASinglePixelWidth) {
    HdrBed bed(sim::HostDescription{.chip = sim::kChip130, .settings = {{"HDREnableCombinedFilter", "0"}}});
    const double grey = NitsToPq(40);
    const OwnedSurface source = bed.MakeP010(std::vector(8, TenBits::Of({grey, grey, grey})));
    for (const uint32_t width : {1u, 2u, 4u}) {
        const OwnedSurface target = bed.Make(width, kPatch, SurfaceFormat::XRGB8888);
        EXPECT_EQ(HdrBlit(bed.device)
                      .Run(*target, *source, WholeRect(*target), WholeRect(*source), {kPqVideo, kSdr}),
                  Status::Ok)
            << "width " << width << " instead of 128";
    }
}

/// Applications confuse units, or pass uninitialised memory as metadata.
TEST(HdrMetadata, ImpossibleLuminanceIsReplacedByDefaults) {
    constexpr float kNone = std::numeric_limits<float>::quiet_NaN();
    const PictureBed bed;
    const Settings& settings = SettingsOf(bed.device);
    constexpr struct {
        LuminanceRange given, used;  ///< darkest and brightest, in nits
    } kCases[]{{{0.005f, 1000}, {0.005f, 1000}},
               {{1.5f, 300}, {1.5f, 300}},
               {{0, 0}, {0, 4000}},       // nothing is known
               {{500, 4000}, {0, 4000}},  // no display has such a bright black
               {{50, 1000}, {0, 1000}},
               {{0, 10'000'000}, {0, 10'000}},  // given in units of 0.0001 nits
               {{1000, 0.05f}, {0, 4000}},      // the wrong way round
               {{0, 1}, {0, 4000}},             // too dark
               {{kNone, kNone}, {0, 4000}},
               {{-1, 600}, {0, 600}}};
    for (const auto& [given, used] : kCases) {
        const HdrMetadata metadata{.range = given};
        EXPECT_EQ(ChooseStreamMetadata(settings, &metadata, SurfaceFormat::P010).range, used)
            << given.least << " to " << given.most;
    }
    // The primaries are those of BT.709, but white is purple.
    constexpr ColorPrimaries kPurple{{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}, {0.3f, 0.2f}};
    constexpr float kUsualWhiteY = 0.329f;
    const HdrMetadata purple{kPurple, {0, 500}};
    EXPECT_EQ(ChooseDisplayMetadata(settings, &purple, SurfaceFormat::P010).primaries.white[1], kUsualWhiteY);
}

/// This must also hold for displays with a high black level.
TEST(ToneCurves, NeverMapBrighterInputToDarkerOutput) {
    for (const LuminanceRange& display : {LuminanceRange{0, 80}, {20, 10'000}, {2, 1000}})
        for (const LuminanceRange& mastered : {LuminanceRange{0, 4000}, {2, 1000}, {0, 100}}) {
            const CurveTable tones = MakeToneCurve(mastered, display);
            for (size_t i = 1; i < tones.size(); ++i)
                ASSERT_GE(tones[i], tones[i - 1] - 1e-6f)
                    << "for " << display.most << " nits, mastered for " << mastered.most << ", at " << i;
        }
}

TEST(HdrConversion, DoesNotBlendPixelsOutsideTheSourceRectangle) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        FilterBed bed(chip);
        // Only the left half, a dark grey, is shown, three times as wide. The right half is bright.
        constexpr TenBits kDarkGrey{{200, 512, 512}}, kBright{{900, 600, 400}};
        const OwnedSurface source = bed.MakeP010({kDarkGrey, kBright}),
                           target = bed.Make(3 * kPatch, kPatch, SurfaceFormat::P010);
        const SurfaceRect left{0, 0, kPatch, kPatch};
        EXPECT_EQ(HdrBlit(bed.device).Run(*target, *source, WholeRect(*target), left, {kPqVideo, kPqVideo}),
                  Status::Ok);
        for (uint32_t x = 0; x < 3 * kPatch; ++x) {
            // The dark grey in 8-bit steps: a quarter of 200, 512 and 512.
            EXPECT_NEAR(bed.At(*target, x, 8)[0], 50, 0.5) << "GPU " << chip.family << ", column " << x;
            EXPECT_NEAR(bed.At(*target, x, 8)[1], 128, 0.5) << "GPU " << chip.family << ", column " << x;
        }
    }
}

TEST(HdrToSdrFilter, ConvertsTenBitAndHalfFloatRgbToYuv) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        FilterBed bed(chip);
        const OwnedSurface deep = bed.Make(kPatch, kPatch, SurfaceFormat::RGB2101010),
                           light = bed.Make(kPatch, kPatch, SurfaceFormat::R16G16B16A16F),
                           target = bed.Make(kPatch, kPatch, SurfaceFormat::NV12);
        // 60 % red, 40 % green and 20 % blue, as ten-bit values. SDR isn't tone-mapped, so the colour stays.
        const uint32_t packed = 614 | 409 << 10 | 205 << 20;
        for (uint32_t y = 0; y < kPatch; ++y)
            for (uint32_t x = 0; x < 4 * kPatch; ++x)
                bed.Row(*deep, /*plane=*/0, y)[x] = std::byte(packed >> x % 4 * 8);
        bed.Convert(*deep, *target, kSdr);
        const Color wanted = Bt709Of({0.6, 0.4, 0.2}), is = bed.At(*target, 8, 8);
        for (size_t component = 0; component < 3; ++component)
            EXPECT_NEAR(is[component], wanted[component], 1) << "component " << component;

        // All half floats are 1, which stands for 80 nits. The peak luminance is 4,000 nits.
        for (uint32_t y = 0; y < kPatch; ++y)
            for (uint32_t x = 0; x < 8 * kPatch; ++x)
                bed.Row(*light, /*plane=*/0, y)[x] = std::byte(x % 2 == 0 ? 0 : 0x3C);  // 0x3C00 is 1
        bed.Convert(*light, *target,
                    {PictureColors::Matrix::Bt709, /*isStudio=*/false, TransferFunction::Linear});
        EXPECT_NEAR(bed.At(*target, 8, 8)[0], 16 + 219 * VideoOf(MapTone(80, 0, 4000, kSdrPeak) / kSdrPeak),
                    1);
    }
}

/// The pictures have a horizontal gradient of blue, in which a shift would change all values.
TEST(HdrToSdrFilter, DoesNotShiftChroma) {
    constexpr uint32_t kWidth = 160, kStep = 2;  // by which blue or chroma grows, in ten-bit values
    for (const ChromaSiting siting : {ChromaSiting::Middle, ChromaSiting::Left}) {
        FilterBed bed(sim::kChip146);
        const OwnedSurface planes = bed.Make(kWidth, kPatch, SurfaceFormat::P010),
                           rgb = bed.Make(kWidth, kPatch, SurfaceFormat::RGB2101010),
                           target = bed.Make(kWidth, kPatch, SurfaceFormat::P010);
        for (VideoSurface* const surface : {planes.get(), target.get()}) surface->SetChromaSiting(siting);
        for (uint32_t y = 0; y < kPatch; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                bed.Store(*planes, /*plane=*/0, x, y, 500 << 6);
                const int chroma = x % 2 == 0 ? 430 + static_cast<int>(kStep * x / 2) : 512;
                if (y % 2 == 0) bed.Store(*planes, /*plane=*/1, x, y / 2, chroma << 6);
                const uint32_t packed = 500 | 500 << 10 | (300 + kStep * x) << 20;
                bed.Store(*rgb, /*plane=*/0, 2 * x, y, static_cast<int>(packed & 0xFFFF));
                bed.Store(*rgb, /*plane=*/0, 2 * x + 1, y, static_cast<int>(packed >> 16));
            }
        // U as a ten-bit value. It must be that of the source where that has chroma, too.
        const auto chromaAt = [&](uint32_t x) { return bed.LoadWord(*target, /*plane=*/1, x, 4) / 64.0; };
        bed.Convert(*planes, *target, kSdr);
        for (uint32_t x = 10; x < kWidth - 10; x += 2)
            EXPECT_NEAR(chromaAt(x), 430 + kStep * x / 2.0, 0.3)
                << "siting " << siting.right << ", column " << x;
        // Chroma samples lie on the left one of two RGB pixels, or in the middle between both. Red and green
        // are 500, so U is 896 / 1023 times half of the difference of blue to that.
        bed.Convert(*rgb, *target, kSdr);
        for (uint32_t x = 10; x < kWidth - 10; x += 2) {
            const double blue = 300 + kStep * (x + (siting == ChromaSiting::Middle ? 0.5 : 0));
            EXPECT_NEAR(chromaAt(x), 512 + 896 * (blue - 500) / 1023 / 2, 0.3)
                << "siting " << siting.right << ", column " << x;
        }
    }
}

/// One setting chooses a single pass or several, the other one whether, and by what, tones are mapped.
TEST(HdrConversion, AppliesTheToneMappingModeFromTheSettings) {
    using Settings = decltype(sim::HostDescription::settings);
    const double nits = 203;
    const std::vector<TenBits> grey{TenBits::Of({NitsToPq(nits), NitsToPq(nits), NitsToPq(nits)})};
    // Shows a grey of 203 nits on an SDR display, and returns its green. `HDREnableCombinedFilter` 0 asks for
    // several passes. `ToneMapper_Enable` is the mode: 0 is off, 1 maps by the stream's metadata, 2 by the
    // picture, and 3, the default, to the display.
    const auto shownWith = [&](const Settings& settings) {
        FilterBed bed(sim::HostDescription{.chip = sim::kChip130, .settings = settings});
        const OwnedSurface source = bed.MakeP010(grey),
                           target = bed.Make(kPatch, kPatch, SurfaceFormat::XRGB8888);
        HdrBlit blit(bed.device);
        const HdrDescriptions descriptions{.source = kPqVideo, .target = kSdr};
        EXPECT_TRUE(blit.IsNeeded(*target, *source, descriptions));
        EXPECT_EQ(blit.Run(*target, *source, WholeRect(*target), WholeRect(*source), descriptions),
                  Status::Ok);
        return bed.At(*target, 8, 8)[1];
    };
    constexpr int kWhite = 255;  // without tone mapping, all that is brighter than 80 nits is clipped
    const double mapped = 255 * ShownOf(grey[0], TransferFunction::Pq, /*darkest=*/0, 4000, kSdrPeak)[1];
    EXPECT_NEAR(shownWith({}), mapped, 1);
    EXPECT_NEAR(shownWith({{"HDREnableCombinedFilter", "0"}}), mapped, 1.5);
    EXPECT_NEAR(shownWith({{"HDREnableCombinedFilter", "0"}, {"ToneMapper_Enable", "1"}}), mapped, 1.5);
    EXPECT_NEAR(shownWith({{"ToneMapper_Enable", "0"}}), kWhite, 0);
    // 2 maps by the picture itself. As nothing in it is brighter than the grey, that may stay brighter. The
    // last setting also draws the curve into the picture, for developers, which must work, too.
    EXPECT_GT(
        shownWith({{"HDREnableCombinedFilter", "0"}, {"ToneMapper_Enable", "2"}, {"EnableVisualizer", "88"}}),
        mapped + 20);
    EXPECT_NEAR(shownWith({{"HDREnableCombinedFilter", "0"}, {"ToneMapper_Enable", "0"}}), kWhite, 0);
}

/// Developers who look at the single passes must see the same picture as users, who get the faster single
/// pass.
TEST(HdrConversion, GivesTheSamePictureInOnePassAndInSeveral) {
    // The primaries of BT.709 and BT.2020, as x and y of red, green, blue and white.
    constexpr ColorPrimaries kNarrow{{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}, {0.3127f, 0.329f}},
        kWide{{0.708f, 0.292f}, {0.17f, 0.797f}, {0.131f, 0.046f}, {0.3127f, 0.329f}};
    const HdrMetadata sdrDisplay{kNarrow, {0, 80}}, hdrDisplay{kNarrow, {0, 500}};
    constexpr PictureColors kWideSdr{PictureColors::Matrix::Bt2020, /*isStudio=*/true};
    const std::vector<TenBits> patches = PatchesOf(TransferFunction::Pq);
    // `atOnce`: "1" converts in a single pass, "0" in several.
    const auto shownWith = [&](const char* mode, const char* atOnce, const HdrDescriptions& descriptions,
                               SurfaceFormat format) {
        // With the second setting at 0, tones are only mapped if there are metadata.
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
        const char* mode;  ///< 1 maps tones by the video's metadata, 2 by the picture, 3 to the display
        HdrDescriptions descriptions;
        SurfaceFormat format = SurfaceFormat::XRGB8888;
    } cases[] = {
        // The colours of video and picture, then the metadata of the video and of the display.
        {"3", {kPqVideo, kSdr, HdrMetadata{kWide, {0, 4000}}, sdrDisplay}},
        {"3", {kPqVideo, kSdr, HdrMetadata{kWide, {0, 4000}}, hdrDisplay}},
        {"3", {kPqVideo, kSdr, HdrMetadata{kWide, {0, 400}}, hdrDisplay}},
        {"3", {kWideSdr, kSdr, HdrMetadata{kWide, {0, 400}}, hdrDisplay}},
        {"3", {kPqVideo, kSdr, HdrMetadata{kWide, {0, 4000}}, sdrDisplay}, SurfaceFormat::ABGR8888},
        // If metadata are required but missing, there is no tone mapping.
        {"1", {kPqVideo, kSdr}},
        {"2", {kPqVideo, kSdr}},
        {"3", {kPqVideo, kSdr}},
    };
    for (const auto& [mode, descriptions, format] : cases) {
        const std::vector<Color> atOnce = shownWith(mode, "1", descriptions, format),
                                 inSteps = shownWith(mode, "0", descriptions, format);
        // Patches that are brighter than the metadata allow don't count.
        const double most = descriptions.stream ? descriptions.stream->range.most : 10000;
        for (size_t i = 0; i < atOnce.size(); ++i)
            for (size_t component = 0; component < 3 && PatchesInNits()[i][0] <= most; ++component)
                EXPECT_NEAR(atOnce[i][component], inSteps[i][component], 2)
                    << "mode " << mode << ", up to " << most << ", patch " << i << ", component "
                    << component;
    }
}

/// A single blit object handles changing streams and displays, with the same result as a new one.
TEST(HdrConversion, AdaptsWhenStreamOrDisplayMetadataChange) {
    // The primaries of BT.709 and BT.2020, as x and y of red, green, blue and white.
    constexpr ColorPrimaries kNarrow{{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}, {0.3127f, 0.329f}},
        kWide{{0.708f, 0.292f}, {0.17f, 0.797f}, {0.131f, 0.046f}, {0.3127f, 0.329f}};
    // Displays that videos were mastered on, and displays that show them.
    const HdrMetadata dim{kWide, {0, 1000}}, bright{kWide, {0, 4000}}, sdrDisplay{kNarrow, {0, 80}},
        hdrDisplay{kNarrow, {0, 500}}, wideDisplay{kWide, {0, 500}};
    constexpr PictureColors kHlgVideo{PictureColors::Matrix::Bt2020, /*isStudio=*/true,
                                      TransferFunction::Hlg},
        kWideSdr{PictureColors::Matrix::Bt2020, /*isStudio=*/true};
    constexpr PictureColors kWideTarget{PictureColors::Matrix::Bt2020};
    // The colours of video and display, and their metadata. Each line differs from the one before, and its
    // picture, too.
    const HdrDescriptions changes[] = {{kPqVideo, kSdr, dim, sdrDisplay},
                                       {kPqVideo, kSdr, bright, sdrDisplay},
                                       {kPqVideo, kSdr, bright, hdrDisplay},
                                       {kPqVideo, kWideTarget, bright, hdrDisplay},
                                       {kPqVideo, kWideTarget, bright, wideDisplay},
                                       {kWideSdr, kSdr, dim, sdrDisplay},
                                       {kHlgVideo, kSdr, dim, hdrDisplay},
                                       {kPqVideo, kSdr, dim, sdrDisplay},
                                       {kPqVideo, kSdr, {}, {}},
                                       {kPqVideo, kSdr, dim, wideDisplay}};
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
        const char* const passes = isAtOnce ? "in one pass" : "in several passes";
        HdrBlit blit(bed.device);
        std::vector<Color> before;
        for (const HdrDescriptions& change : changes) {
            // `blit` has shown all changes so far, `fresh` only this one.
            HdrBlit fresh(bed.device);
            const std::vector<Color> shown = show(blit, change);
            const ptrdiff_t place = &change - changes;
            EXPECT_EQ(shown, show(fresh, change)) << passes << ", change " << place;
            EXPECT_NE(shown, before) << passes << ", change " << place;
            before = shown;
        }
    }
}

/// Tone mapping is only named if it is a separate pass.
TEST(HdrConversion, ShowsItsPassesInDebugText) {
    constexpr uint32_t kWidth = 480, kHeight = 330;
    constexpr uint32_t kTextTop = 250, kTextHeight = 11;  // of the line that is for this feature
    constexpr PictureColors kWideSdr{PictureColors::Matrix::Bt2020, /*isStudio=*/true};
    constexpr TenBits kBlack{{64, 512, 512}};
    const struct {
        const char* atOnce;  ///< "1" converts in a single pass, "0" in several
        PictureColors colors;
        const char* text;
    } cases[] = {{"1", kPqVideo, "HDR processing : Bypass"},
                 {"0", kPqVideo, "HDR processing : tone+color mapping"},
                 {"0", kWideSdr, "HDR processing : clolor mapping only"}};  // as developers know it
    for (const auto& [atOnce, colors, text] : cases) {
        FilterBed bed(sim::HostDescription{
            .chip = sim::kChip130,
            .settings = {{"HDREnableCombinedFilter", atOnce}, {"EnableVisualizer", "3"}}});  // shows text
        const OwnedSurface black = bed.MakeP010({kBlack}),
                           shown = bed.Make(kWidth, kHeight, SurfaceFormat::XRGB8888),
                           wanted = bed.Make(kWidth, kHeight, SurfaceFormat::XRGB8888);
        EXPECT_EQ(HdrBlit(bed.device)
                      .Run(*shown, *black, WholeRect(*shown), WholeRect(*black),
                           {.source = colors, .target = kSdr}),
                  Status::Ok);
        // The window must have the text that the library draws on a black picture at this position.
        ASSERT_EQ(FillSurface(*wanted, 0xFF000000), Status::Ok);
        ASSERT_EQ(DrawDebugText(*wanted, text, {.x = 10, .y = kTextTop}), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        for (uint32_t y = kTextTop; y < kTextTop + kTextHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                ASSERT_NEAR(bed.At(*shown, x, y)[0], bed.At(*wanted, x, y)[0], 3) << text << ", column " << x;
    }
}

}  // namespace
}  // namespace mmd::hdr_test
