#include "videoproc/scaling/surface_blit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>

#include "videoproc/scaling/filter_weights.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::surface_blit_test {
namespace {

using enum SurfaceFormat;

constexpr uint32_t kWidth = 64, kHeight = 32;

struct BlitBed : PictureBed {
    explicit BlitBed(const sim::Chip& chip) : PictureBed(chip) {}

    /// Every pixel has this colour: Y, U and V.
    OwnedSurface MakePlain(SurfaceFormat format, const std::array<int, 3>& yuv, uint32_t width = kWidth,
                           uint32_t height = kHeight) {
        const auto& [y, u, v] = yuv;
        OwnedSurface surface = Make(width, height, format);
        const auto fill = [&](size_t plane, uint32_t rows, std::array<int, 4> bytes) {
            for (uint32_t row = 0; row < rows; ++row) {
                const auto data = Row(*surface, plane, row);
                for (size_t i = 0; i < data.size(); ++i) data[i] = std::byte(bytes[i % 4]);
            }
        };
        fill(0, height,
             format == YUY2   ? std::array{y, u, y, v}
             : format == UYVY ? std::array{u, y, v, y}
                              : std::array{y, y, y, y});
        if (format == NV12) fill(1, height / 2, {u, v, u, v});
        if (format == YV12) fill(1, height / 2, {v, v, v, v});
        if (format == YV12) fill(2, height / 2, {u, u, u, u});
        return surface;
    }
    /// Bytes in the middle of a picture.
    std::array<int, 4> MiddleOf(const VideoSurface& surface, size_t plane = 0) {
        const uint32_t row = surface.GetHeight() / (plane == 0 ? 2 : 4);
        std::array<int, 4> bytes{};
        for (uint32_t i = 0; i < 4; ++i) bytes[i] = At(surface, plane, 16 + i, row);
        return bytes;
    }
};

TEST(SurfaceBlit, BringsRgbThroughNv12) {
    constexpr std::array kColor{30, 60, 200, 255};
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip143})
        for (const auto& [width, height] : {std::pair{kWidth, kHeight}, {1280u, 720u}}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << width);
            BlitBed bed(chip);
            const OwnedSurface rgb = bed.Make(width, height, ARGB8888), video = bed.Make(width, height, NV12);
            for (uint32_t y = 0; y < height; ++y) {
                const auto row = bed.Row(*rgb, 0, y);
                for (size_t i = 0; i < row.size(); ++i) row[i] = std::byte(kColor[i % 4]);
            }
            ASSERT_EQ(BlitSurface(*video, *rgb), Status::Ok);
            ASSERT_EQ(BlitSurface(*rgb, *video), Status::Ok);
            const auto shown = bed.MiddleOf(*rgb);
            for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(shown[i], kColor[i], 3) << i;
        }
}

/// Elements of NV12 targets hold four pixels, which may belong to the picture in part.
TEST(SurfaceBlit, PutsRgbAnywhereOntoNv12) {
    constexpr int kOld = 7, kSide = 24;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip142, sim::kChip143}) {
        BlitBed bed(chip);
        const OwnedSurface rgb = bed.Make(kSide, kSide, XRGB8888);
        const auto greyAt = [](int x, int y) { return (x * 37 + y * 59) % 256; };
        for (int y = 0; y < kSide; ++y)
            for (int x = 0; x < 4 * kSide; ++x)
                bed.Row(*rgb, 0, static_cast<uint32_t>(y))[static_cast<size_t>(x)] =
                    std::byte(greyAt(x / 4, y));
        for (const auto& [left, top, right, bottom] :
             {std::array{4, 6, 20, 16}, {5, 7, 20, 16}, {4, 6, 19, 15}, {3, 5, 4, 12}, {9, 8, 12, 9}}) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << left << ", " << top);
            const OwnedSurface video = bed.MakePlain(NV12, {kOld, kOld, kOld}, kSide, kSide);
            const auto whole = [](int value) { return static_cast<float>(value); };
            const SurfaceRect to{whole(left), whole(top), whole(right), whole(bottom)};
            ASSERT_EQ(BlitSurface(*video, *rgb, to, {1, 2, 1 + to.right - to.left, 2 + to.bottom - to.top}),
                      Status::Ok);
            const auto isInside = [&](int x, int y) {
                return x >= left && x < right && y >= top && y < bottom;
            };
            for (int y = 0; y < kSide; ++y)
                for (int x = 0; x < kSide; ++x) {
                    const auto column = static_cast<uint32_t>(x), row = static_cast<uint32_t>(y);
                    const float luma = 16 + whole(greyAt(x - left + 1, y - top + 2)) * 219 / 255;
                    ASSERT_NEAR(bed.At(*video, 0, column, row), isInside(x, y) ? luma : whole(kOld), 1)
                        << x << ", " << y;
                    if (y % 2 != 0) continue;
                    ASSERT_NEAR(bed.At(*video, 1, column, row / 2), isInside(x | 1, y | 1) ? 128 : kOld, 1)
                        << x << ", " << y;
                }
        }
    }
}

/// What lies beside the part doesn't mix with its edges.
TEST(SurfaceBlit, ScalesNothingButThePart) {
    constexpr std::array kInside{90, 140, 100}, kOutside{200, 60, 220};
    constexpr uint32_t kEnd = 20;
    struct Case {
        SurfaceFormat from, to;
        bool isSmooth = false;
        bool needsDraw = false;  ///< newer GPUs leave it to the host
        uint32_t begin = 8;
    };
    constexpr Case kCases[] = {
        {NV12, NV12},
        {NV12, NV12, true},
        {NV12, XRGB8888},
        {NV12, YUY2},
        {NV12, AYUV8888},
        {NV12, YV12, {}, true},
        {YUY2, XRGB8888},
        {YUY2, AYUV8888},
        {UYVY, XRGB8888, {}, true},
        {UYVY, AYUV8888, {}, true},
        {YV12, XRGB8888, {}, true},
        {YV12, AYUV8888, {}, true},
        {XRGB8888, XRGB8888},
        {XRGB8888, XRGB8888, true},
        {XRGB8888, NV12},
        {YUY2, NV12, {}, {}, 0},
    };
    const auto bytesOf = [](SurfaceFormat format, size_t plane) {  // of two pixels
        return format == YUY2 || format == UYVY ? 4u
               : format == YV12 && plane != 0   ? 1u
               : format == XRGB8888             ? 8u
                                                : 2u;
    };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const auto& [from, to, isSmooth, needsDraw, begin] : kCases) {
            if (needsDraw && chip.family >= 143) continue;
            SCOPED_TRACE(testing::Message() << chip.family << ", " << GetSurfaceFormatName(from) << " to "
                                            << GetSurfaceFormatName(to) << isSmooth);
            BlitBed bed(chip);
            const OwnedSurface source = bed.MakePlain(from, kOutside), plain = bed.MakePlain(from, kInside);
            for (size_t plane = 0; FindPlane(*source, plane); ++plane)
                for (uint32_t y = begin; y < kEnd; ++y) {
                    const uint32_t row = plane == 0 ? y : y / 2, pair = bytesOf(from, plane);
                    std::ranges::copy(bed.Row(*plain, plane, row).first((kEnd - begin) / 2 * pair),
                                      &bed.Row(*source, plane, row)[begin / 2 * pair]);
                }
            const auto first = static_cast<float>(begin);
            const SurfaceRect part{first, first, kEnd, kEnd};
            std::array<OwnedSurface, 2> targets;
            for (OwnedSurface& target : targets) {
                target = bed.Make(kWidth, kHeight, to);
                VideoSurface& picture = target == targets[0] ? *source : *plain;
                const SurfaceRect all = WholeRect(*target);
                ASSERT_EQ(from == YUY2 && to == NV12
                              ? ConvertPackedToNv12(*FindPlane(*target, 0), *FindPlane(*target, 1),
                                                    *FindPlane(picture, 0), all, part)
                              : BlitSurface(*target, picture, all, part, {.isSmooth = isSmooth}),
                          Status::Ok);
            }
            bed.device.MainWriter()->SubmitAndTime();
            for (size_t plane = 0; FindPlane(*targets[0], plane); ++plane)
                for (uint32_t y = 0; y < kHeight >> (plane != 0); ++y) {
                    const auto row = [&](const OwnedSurface& target) {
                        return bed.Row(*target, plane, y).first(kWidth / 2 * bytesOf(to, plane));
                    };
                    ASSERT_TRUE(std::ranges::equal(row(targets[0]), row(targets[1]))) << plane << ", " << y;
                    ASSERT_NE(row(targets[0])[0], std::byte{0});
                }
        }
}

/// Of an odd size, the last chroma belongs to the picture by half.
TEST(SurfaceBlit, KeepsChromaInPlaceOnOddPictures) {
    constexpr uint32_t kEvenWidth = 92, kEvenHeight = 48, kEdge = 4;
    BlitBed bed(sim::kChip143);
    const OwnedSurface rgb = bed.Make(kEvenWidth, kEvenHeight, XRGB8888),
                       same = bed.Make(kEvenWidth, kEvenHeight, XRGB8888);
    for (const auto& [target, odd] : {std::pair{rgb.get(), 0u}, {same.get(), 1u}}) {
        const OwnedSurface video = bed.MakeNv12(kEvenWidth - odd, kEvenHeight - odd);
        ASSERT_EQ(BlitSurface(*target, *video, WholeRect(*video), WholeRect(*video)), Status::Ok);
        bed.device.MainWriter()->SubmitAndTime();
    }
    for (uint32_t y = 0; y < kEvenHeight - kEdge; ++y)
        for (uint32_t i = 0; i < 4 * (kEvenWidth - kEdge); ++i)
            ASSERT_NEAR(std::to_integer<int>(bed.Row(*rgb, 0, y)[i]),
                        std::to_integer<int>(bed.Row(*same, 0, y)[i]), 1)
                << i << ' ' << y;
}

/// Neither the depth of a picture nor the way that it takes changes its colours.
TEST(SurfaceBlit, KeepsColorsOfAnyDepth) {
    constexpr int kLuma = 190, kGrey = 203;
    const auto fill = [](BlitBed& bed, VideoSurface& picture) {
        const bool isDeep = picture.GetFormat() == P010;
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < kHeight >> plane; ++y) {
                const auto row = bed.Row(picture, plane, y);
                for (size_t i = 0; i < row.size(); ++i)
                    row[i] = std::byte(isDeep && i % 2 == 0 ? 0 : plane == 0 ? kLuma : 128);
            }
    };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const SurfaceFormat format : {NV12, P010}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << static_cast<int>(format));
            BlitBed bed(chip);
            const OwnedSurface source = bed.Make(kWidth, kHeight, format);
            fill(bed, *source);
            for (const ColorConversion conversion :
                 {ColorConversion::Bt601ToRgb, ColorConversion::Bt2020ToRgb}) {
                const CscMatrix matrix(conversion);
                const OwnedSurface rgb = bed.Make(2 * kWidth, kHeight, XRGB8888);
                const SurfaceRect all = WholeRect(*rgb), part = WholeRect(*source);
                for (const ScalerFilter filter : {ScalerFilter::None, ScalerFilter::Taps44}) {
                    ASSERT_EQ(ScalingBlit(bed.device).ScaleToRgb(*rgb, *source, all, part, matrix, filter),
                              Status::Ok);
                    for (const uint32_t byte : {40u, 41u, 42u}) EXPECT_EQ(bed.At(*rgb, 0, byte, 9), kGrey);
                }
                ASSERT_EQ(BlitSurface(*rgb, *source, part, part, {.matrix = &matrix}), Status::Ok);
                for (const uint32_t byte : {40u, 41u, 42u}) EXPECT_EQ(bed.At(*rgb, 0, byte, 9), kGrey);
            }
            const OwnedSurface deep = bed.Make(2 * kWidth, kHeight, P010),
                               shallow = bed.Make(2 * kWidth, kHeight, NV12);
            ASSERT_EQ(BlitSurface(*deep, *source, {.isSmooth = true}), Status::Ok);
            EXPECT_EQ(bed.At(*deep, 0, 20, 9), 0);
            EXPECT_EQ(bed.At(*deep, 0, 21, 9), kLuma);
            ASSERT_EQ(BlitSurface(*shallow, *source, {.isSmooth = true}), Status::Ok);
            EXPECT_EQ(bed.At(*shallow, 0, 20, 9), kLuma);
        }
}

/// The last column and the last line of an odd size share their chroma with nothing. Pictures may be as small
/// as a pixel.
TEST(SurfaceBlit, FillsOddPicturesToTheirEnds) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const SurfaceFormat format : {NV12, YV12})
            for (const auto& [width, height] : {std::pair{63u, 37u}, {1u, 37u}, {63u, 1u}, {1u, 1u}}) {
                if (format == YV12 && chip.family == sim::kChip143.family) continue;  // the host's work
                SCOPED_TRACE(testing::Message() << chip.family << ", " << width << " x " << height);
                BlitBed bed(chip);
                const OwnedSurface source = bed.MakePlain(NV12, {90, 90, 90}),
                                   target = bed.Make(width, height, format);
                for (const bool isScaled : {false, true}) {
                    const SurfaceRect to = WholeRect(*target);
                    std::ranges::fill(bed.Look(*target).bytes, std::byte{0});
                    ASSERT_EQ(BlitSurface(*target, *source, to, isScaled ? WholeRect(*source) : to,
                                          {.isSmooth = isScaled}),
                              Status::Ok);
                    bed.device.MainWriter()->SubmitAndTime();
                    for (size_t plane = 0; FindPlane(*target, plane); ++plane)
                        for (uint32_t y = 0; y < (plane == 0 ? height : (height + 1) / 2); ++y) {
                            const auto row = bed.Row(*target, plane, y);
                            ASSERT_EQ(std::ranges::count(row, std::byte{90}), std::ssize(row))
                                << isScaled << plane << ' ' << y;
                        }
                }
            }
}

/// Samples of chroma may lie in the middle of their pixels or at the left one.
TEST(SurfaceBlit, FindsChromaWhereItLies) {
    constexpr uint32_t kStep = 6;
    constexpr double kBlue = 2.017 * kStep / 2;  // from one pixel to the next
    std::array<int, 3> blues{};                  // by scale: each GPU shows the same
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142, sim::kChip143})
        for (const uint32_t scale : {1u, 2u}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << scale);
            BlitBed bed(chip);
            const OwnedSurface video = bed.MakePlain(NV12, {100, 0, 128}),
                               rgb = bed.Make(scale * kWidth, scale * kHeight, XRGB8888);
            for (uint32_t y = 0; y < kHeight / 2; ++y)
                for (uint32_t x = 0; x < kWidth / 2; ++x)
                    bed.Row(*video, 1, y)[2 * x] = std::byte(80 + kStep * (x % 16));
            OwnedSurface weights;
            ASSERT_EQ(WriteCubicWeights(bed.device, weights), Status::Ok);
            const auto blueOf = [&](ChromaSiting siting) {
                video->SetChromaSiting(siting);
                EXPECT_EQ(ConvertToRgb(*rgb, *video, WholeRect(*rgb), WholeRect(*video),
                                       {.isSmooth = scale != 1, .weights = weights.get()}),
                          Status::Ok);
                return bed.At(*rgb, 0, 4 * scale * 15, scale * 10);
            };
            const int blue = blueOf(ChromaSiting::Middle);
            EXPECT_NEAR(blueOf(ChromaSiting::Left) - blue, kBlue / 2, 1);
            if (blues[scale] == 0) blues[scale] = blue;
            EXPECT_NEAR(blue, blues[scale], 1);
        }
}

/// Words of these formats hold two pixels, or the chroma of eight.
TEST(SurfaceBlit, RepacksVideosAtAnyPixel) {
    constexpr int kOld = 7, kU = 90, kV = 200, kSide = 30;
    constexpr int kLeft = 3, kTop = 4, kRight = 21, kBottom = 18;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142})
        for (const auto& [format, rotation] : {std::pair{YV12, 0u}, {YUY2, 0u}, {YV12, 180u}, {YUY2, 180u}}) {
            SCOPED_TRACE(testing::Message()
                         << chip.family << (format == YV12 ? " planes " : " packed ") << rotation);
            BlitBed bed(chip);
            const OwnedSurface video = bed.MakePlain(NV12, {0, kU, kV}, kSide, kSide),
                               target = bed.MakePlain(format, {kOld, kOld, kOld}, kSide, kSide);
            for (uint32_t y = 0; y < kSide; ++y)
                for (uint32_t x = 0; x < kSide; ++x)
                    bed.Row(*video, 0, y)[x] = std::byte((x * 37 + y * 59) % 256);
            ASSERT_EQ(BlitSurface(*target, *video, {kLeft, kTop, kRight, kBottom},
                                  {kLeft + 3, kTop + 4, kRight + 3, kBottom + 4}, {.rotation = rotation}),
                      Status::Ok);
            const auto isInside = [](uint32_t x, uint32_t y) {
                return x >= kLeft && x < kRight && y >= kTop && y < kBottom;
            };
            for (uint32_t y = 0; y < kSide; ++y)
                for (uint32_t x = 0; x < kSide; ++x) {
                    SCOPED_TRACE(testing::Message() << x << ", " << y);
                    const uint32_t fromX = 3 + (rotation == 0 ? x : kLeft + kRight - 1 - x),
                                   fromY = 4 + (rotation == 0 ? y : kTop + kBottom - 1 - y);
                    const bool isPacked = format == YUY2, hasColor = isInside(x | 1, isPacked ? y : y | 1);
                    const int luma = isInside(x, y) ? bed.At(*video, 0, fromX, fromY) : kOld;
                    const int u =
                        isPacked ? bed.At(*target, 0, x / 2 * 4 + 1, y) : bed.At(*target, 2, x / 2, y / 2);
                    const int v =
                        isPacked ? bed.At(*target, 0, x / 2 * 4 + 3, y) : bed.At(*target, 1, x / 2, y / 2);
                    ASSERT_EQ(bed.At(*target, 0, isPacked ? 2 * x : x, y), luma);
                    ASSERT_EQ(u, hasColor ? kU : kOld);
                    ASSERT_EQ(v, hasColor ? kV : kOld);
                }
        }
}

TEST(SurfaceBlit, ConvertsEachFormatOnEachGpu) {
    constexpr std::array<int, 3> kColor{120, 90, 200};
    const auto& [y, u, v] = kColor;
    const auto rgb = CscMatrix(ColorConversion::Bt601ToRgb).ConvertPacked(0xFF000000u | y << 16 | u << 8 | v);
    const std::array blueFirst{static_cast<int>(rgb & 255), static_cast<int>(rgb >> 8 & 255),
                               static_cast<int>(rgb >> 16 & 255), 255};
    struct Case {
        SurfaceFormat from, to;
        std::array<int, 4> first;
        std::array<int, 4> second{};
        bool needsDraw = false;  ///< newer GPUs leave it to the host
    };
    const Case cases[] = {
        {NV12, XRGB8888, blueFirst},
        {YUY2, ARGB8888, blueFirst},
        {UYVY, XRGB8888, blueFirst, {}, true},
        {YV12, XRGB8888, blueFirst, {}, true},
        {NV12, YUY2, {y, u, y, v}},
        {NV12, YV12, {y, y, y, y}, {v, v, v, v}, true},
        {NV12, AYUV8888, {v, u, y, 255}},
        {YUY2, AYUV8888, {v, u, y, 255}},
        {UYVY, AYUV8888, {v, u, y, 255}, {}, true},
        {YV12, AYUV8888, {v, u, y, 255}, {}, true},
        {NV12, NV12, {y, y, y, y}, {u, v, u, v}},
        {ARGB8888, NV12, {119, 119, 119, 119}, {128, 128, 128, 128}},
    };
    for (const sim::Chip& chip : kScalingChips) {
        BlitBed bed(chip);
        for (const auto& [from, to, first, second, needsDraw] : cases) {
            if (needsDraw && chip.family >= 143) continue;
            SCOPED_TRACE(testing::Message() << chip.family << ": " << static_cast<uint32_t>(from) << " to "
                                            << static_cast<uint32_t>(to));
            const OwnedSurface source = bed.MakePlain(from, kColor);
            for (const uint32_t width : {kWidth, 2 * kWidth}) {
                const OwnedSurface target = bed.Make(width, width / 2, to);
                EXPECT_EQ(BlitSurface(*target, *source), Status::Ok);
                const auto got = bed.MiddleOf(*target);
                for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(got[i], first[i], 1);
                if (second != std::array<int, 4>{}) {
                    EXPECT_EQ(bed.MiddleOf(*target, 1), second);
                }
            }
        }
    }
}

TEST(SurfaceBlit, ScalesSmoothlyWhereAsked) {
    for (const sim::Chip& chip : kScalingChips) {
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(192, 128);
        for (const auto& [width, height] : {std::pair{96u, 64u}, {192u, 128u}, {288u, 192u}, {138u, 90u}})
            for (const bool isSmooth : {false, true}) {
                SCOPED_TRACE(testing::Message() << chip.family << ' ' << width << ' ' << isSmooth);
                const OwnedSurface target = bed.Make(width, height, NV12);
                EXPECT_EQ(BlitSurface(*target, *source, {.isSmooth = isSmooth}), Status::Ok);
                EXPECT_GT(bed.Quality(*target, WholeRect(*source)), width == 192 ? 58 : 42);
                EXPECT_GT(bed.Quality(*target, WholeRect(*source), 1), 42);
            }
    }
}

/// They are sharper than the usual mean of two texels.
TEST(SurfaceBlit, TheSamplersOwnTapsScaleWhereThereIsNoMemoryForOthers) {
    const CscMatrix grey(ColorConversion::Bt601ToStudioRgb, {.saturation = 0});
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        BlitBed bed(chip);
        const OwnedSurface video = bed.MakeNv12(96, 64), rgb = bed.Make(96, 64, ARGB8888),
                           large = bed.Make(192, 128, ARGB8888), smaller = bed.Make(192, 128, NV12);
        const SurfaceRect all = WholeRect(*video), to = WholeRect(*large);
        const auto errorOf = [&](const VideoSurface& picture) {
            float most = 0;
            for (uint32_t y = 10; y < 118; y += 9)
                for (uint32_t x = 10; x < 182; x += 7) {
                    const float wanted = PictureBed::WaveAt(0, (static_cast<float>(x) + 0.5f) / 2 - 0.5f,
                                                            (static_cast<float>(y) + 0.5f) / 2 - 0.5f);
                    const uint32_t byte = picture.GetFormat() == NV12 ? x : 4 * x + 1;
                    most =
                        std::max(most, std::fabs(static_cast<float>(bed.At(picture, 0, byte, y)) - wanted));
                }
            return most;
        };
        // Video to RGB.
        EXPECT_EQ(ConvertToRgb(*large, *video, to, all, {.matrix = &grey, .gamma = 1}), Status::Ok);
        const float plain = errorOf(*large);
        EXPECT_EQ(ConvertToRgb(*large, *video, to, all, {.isSmooth = true, .matrix = &grey, .gamma = 1}),
                  Status::Ok);
        EXPECT_NE(errorOf(*large), plain);
        EXPECT_LT(errorOf(*large), 2);
        // One plane, as when no surface for weights can be made.
        bed.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(ScalingBlit(bed.device).Scale(*smaller, *video, to, all), Status::Ok);
        EXPECT_LT(errorOf(*smaller), 2);
        // RGB with alpha fades out at its edges.
        EXPECT_EQ(ConvertToRgb(*rgb, *video, all, all, {.matrix = &grey, .gamma = 1}), Status::Ok);
        bed.bed.faults.Fail(sim::Callback::CreateResource);
        EXPECT_EQ(ScalingBlit(bed.device).ScaleRgb(*large, *rgb, to, all), Status::Ok);
        EXPECT_LT(errorOf(*large), 2);
        EXPECT_EQ(bed.At(*large, 0, 4 * 90 + 3, 60), 255);
        EXPECT_LT(bed.At(*large, 0, 3, 60), 240);
    }
}

TEST(SurfaceBlit, SmallVideosBecomeAyuvByFourTaps) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip125}) {
        BlitBed bed(chip);
        const OwnedSurface video = bed.MakeNv12(96, 64), planes = bed.Make(96, 64, YV12),
                           target = bed.Make(192, 128, AYUV8888);
        for (uint32_t y = 0; y < 64; ++y)
            std::ranges::copy(bed.Row(*video, 0, y).first(96), bed.Row(*planes, 0, y).begin());
        for (VideoSurface* const source : {planes.get(), video.get()}) {
            // Nothing else is made for the second one than its weights.
            if (source == video.get()) bed.bed.faults.Fail(sim::Callback::CreateResource);
            FormatConverter converter(bed.device);
            EXPECT_EQ(converter.Convert(*target, *source, WholeRect(*target), WholeRect(*video)), Status::Ok);
            for (uint32_t x = 20; x < 170; x += 13) {
                const float wanted = PictureBed::WaveAt(0, (static_cast<float>(x) + 0.5f) / 2 - 0.5f, 24.75f);
                EXPECT_NEAR(bed.At(*target, 0, 4 * x + 2, 50), wanted, 1.5f);
            }
        }
    }
}

TEST(SurfaceBlit, ReadsNothingBehindThePartThatIsShown) {
    for (const sim::Chip& chip : kScalingChips) {
        if (chip.family >= 143) continue;
        SCOPED_TRACE(chip.family);
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakePlain(NV12, {120, 90, 200});
        const SurfaceRect shown{0, 0, 48, 20};
        for (uint32_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < source->GetHeight() >> plane; ++y)
                std::ranges::fill(bed.Row(*source, plane, y).subspan(y < 20u >> plane ? 48 : 0), std::byte{});
        const OwnedSurface target = bed.Make(96, 40, XRGB8888);
        EXPECT_EQ(BlitSurface(*target, *source, WholeRect(*target), shown), Status::Ok);
        for (uint32_t i = 0; i < 3; ++i) {
            EXPECT_EQ(bed.At(*target, 0, 4 * 95 + i, 5), bed.At(*target, 0, i, 5));
            EXPECT_EQ(bed.At(*target, 0, i, 39), bed.At(*target, 0, i, 5));
        }
    }
}

TEST(SurfaceBlit, ColorsOfOddPartsStayInPlace) {
    constexpr uint32_t kSize = 96;
    constexpr float kShown = 79;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141})
        for (const bool isSmooth : {false, true}) {
            BlitBed bed(chip);
            const OwnedSurface source = bed.MakePlain(NV12, {128, 128, 128}, kSize, kSize);
            for (uint32_t y = 0; y < kSize / 2; ++y)
                for (uint32_t x = 0; x < kSize / 2; ++x)
                    bed.Row(*source, 1, y)[2 * x] = std::byte(x < 36 ? 90 : 166);
            const OwnedSurface target = bed.Make(2 * kSize, 2 * kSize, XRGB8888);
            const SurfaceRect to{0, 0, 2 * kShown, 2 * kShown};
            EXPECT_EQ(BlitSurface(*target, *source, to, {0, 0, kShown, kShown}, {.isSmooth = isSmooth}),
                      Status::Ok);
            // The step lies between the pixels 71 and 72, so blue is the same on both sides of it.
            const auto blueAt = [&](uint32_t x) { return bed.At(*target, 0, 4 * x, 150); };
            EXPECT_NEAR(blueAt(143) + blueAt(144), blueAt(120) + blueAt(157), 6) << chip.family << isSmooth;
        }
}

TEST(SurfaceBlit, CopiesPartsToTheBit) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141, sim::kChip146}) {
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(kWidth, kHeight);
        for (const SurfaceFormat format : {NV12, XRGB8888}) {
            const OwnedSurface picture =
                format == NV12 ? bed.MakeNv12(kWidth, kHeight) : bed.Make(kWidth, kHeight, format);
            for (uint32_t y = 0; y < kHeight; ++y)
                for (size_t x = 0; x < bed.Row(*picture, 0, y).size(); ++x)
                    bed.Row(*picture, 0, y)[x] = std::byte(x * 7 + y * 31);
            for (const float left : {8.0f, 6.0f}) {  // the first one lets whole dwords be copied
                const OwnedSurface target = bed.Make(kWidth, kHeight, format);
                EXPECT_EQ(BlitSurface(*target, *picture, {left, 4, left + 16, 12}, {16, 10, 32, 18}),
                          Status::Ok);
                const uint32_t bytes = format == NV12 ? 1 : 4;
                const auto shift = static_cast<uint32_t>(left);
                for (const uint32_t x : {0u, 1u, 15u})
                    EXPECT_EQ(bed.At(*target, 0, (shift + x) * bytes, 4),
                              bed.At(*picture, 0, (16 + x) * bytes, 10));
                EXPECT_EQ(bed.At(*target, 0, (shift - 1) * bytes, 4), 0);
                EXPECT_EQ(bed.At(*target, 0, (shift + 16) * bytes, 4), 0);
                EXPECT_EQ(bed.At(*target, 0, shift * bytes, 12), 0);
            }
        }
    }
}

/// Chroma has nothing to draw there.
TEST(SurfaceBlit, ShrinksDeepPicturesToASingleColumn) {
    PictureBed bed(sim::kChip143);
    const OwnedSurface picture = bed.Make(64, 32, SurfaceFormat::P010),
                       target = bed.Make(32, 32, SurfaceFormat::NV12);
    for (uint32_t y = 0; y < 32; ++y) std::ranges::fill(bed.Row(*picture, 0, y), std::byte{150});
    EXPECT_EQ(BlitSurface(*target, *picture, {6, 8, 7, 20}, WholeRect(*picture)), Status::Ok);
    EXPECT_NEAR(bed.At(*target, 0, 6, 12), 150, 1);
    EXPECT_EQ(bed.At(*target, 0, 7, 12), 0);
}

TEST(SurfaceBlit, CopiesOddSizesWithAllTheirChroma) {
    constexpr uint32_t kSize = 128, kPixels = 101;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141, sim::kChip146})
        for (const uint32_t place : {8u, 9u}) {
            SCOPED_TRACE(testing::Message() << chip.family << " at " << place);
            BlitBed bed(chip);
            const OwnedSurface source = bed.MakeNv12(kSize, kSize), target = bed.Make(kSize, kSize, NV12);
            for (uint32_t y = 0; y < kSize / 2; ++y)
                for (uint32_t x = 0; x < kSize; ++x)
                    bed.Row(*source, 1, y)[x] = std::byte(20 + x / 2 % 2 * 200);
            const auto at = [](uint32_t left) {
                const auto edge = static_cast<float>(left);
                return SurfaceRect{edge, edge, edge + kPixels, edge + kPixels};
            };
            EXPECT_EQ(BlitSurface(*target, *source, at(place), at(place + 8)), Status::Ok);
            const uint32_t first = place / 2, last = (place + kPixels) / 2 - 1;
            for (uint32_t i = 2 * first; i < 2 * last + 2; ++i)
                EXPECT_EQ(bed.At(*target, 1, i, last), bed.At(*source, 1, i + 8, last + 4)) << i;
        }
}

TEST(SurfaceBlit, KeepsColorsInOtherDepths) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip143}) {
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakePlain(NV12, {235, 90, 200});
        const OwnedSurface deep = bed.Make(kWidth, kHeight, P010), back = bed.Make(kWidth, kHeight, NV12);
        EXPECT_EQ(BlitSurface(*deep, *source), Status::Ok);
        EXPECT_EQ(bed.MiddleOf(*deep), (std::array{0, 235, 0, 235}));
        EXPECT_EQ(BlitSurface(*back, *deep), Status::Ok);
        EXPECT_EQ(bed.MiddleOf(*back), (std::array{235, 235, 235, 235}));
        EXPECT_EQ(bed.MiddleOf(*back, 1), (std::array{90, 200, 90, 200}));
    }
}

TEST(SurfaceBlit, RepacksDeepPicturesLikeOthers) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip142, sim::kChip143, sim::kChip146}) {
        BlitBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(96, 64), deep = bed.Make(96, 64, P010);
        ASSERT_EQ(BlitSurface(*deep, *source), Status::Ok);
        for (const auto& [format, rotation] :
             {std::pair{YUY2, 0u}, {YUY2, 180u}, {AYUV8888, 0u}, {YV12, 0u}}) {
            // Newer GPUs have no program for these.
            if (chip.family >= 143 && (format == YV12 || rotation != 0)) continue;
            SCOPED_TRACE(testing::Message()
                         << chip.family << ": " << static_cast<uint32_t>(format) << ", " << rotation);
            const OwnedSurface wanted = bed.Make(128, 80, format), got = bed.Make(128, 80, format);
            const SurfaceRect to{8, 4, 120, 76}, from{16, 8, 80, 56};
            ASSERT_EQ(BlitSurface(*wanted, *source, to, from, {.rotation = rotation}), Status::Ok);
            ASSERT_EQ(BlitSurface(*got, *deep, to, from, {.rotation = rotation}), Status::Ok);
            EXPECT_NE(bed.At(*got, 0, 60, 40), 0);
            for (uint32_t y = 0; y < 80; ++y)
                ASSERT_TRUE(std::ranges::equal(bed.Row(*got, 0, y), bed.Row(*wanted, 0, y))) << y;
        }
    }
}

TEST(SurfaceBlit, FillsEachFormatByDrawing) {
    struct Case {
        SurfaceFormat format;
        std::array<int, 4> first;
        std::array<int, 4> second{};
    };
    constexpr Case kCases[] = {
        {XRGB8888, {0x30, 0x20, 0x10, 0x80}}, {YUY2, {0x10, 0x20, 0x10, 0x30}},
        {UYVY, {0x20, 0x10, 0x30, 0x10}},     {NV12, {0x10, 0x10, 0x10, 0x10}, {0x20, 0x30, 0x20, 0x30}},
        {X8, {0x10, 0x10, 0x10, 0x10}},       {YV12, {0x10, 0x10, 0x10, 0x10}, {0x30, 0x30, 0x30, 0x30}},
    };
    BlitBed bed(sim::kChip130);
    for (const auto& [format, first, second] : kCases) {
        const OwnedSurface surface = bed.Make(kWidth, kHeight, format);
        EXPECT_EQ(FillByDrawing(*surface, {0, 8, kWidth, 24}, 0x80102030), Status::Ok);
        EXPECT_EQ(bed.MiddleOf(*surface), first) << static_cast<uint32_t>(format);
        EXPECT_EQ(bed.At(*surface, 0, 16, 7), 0);
        EXPECT_EQ(bed.At(*surface, 0, 16, 24), 0);
        if (second != std::array<int, 4>{}) {
            EXPECT_EQ(bed.MiddleOf(*surface, 1), second);
        }
    }
    EXPECT_EQ(FillByDrawing(*bed.Make(kWidth, kHeight, P010), {0, 0, 8, 8}, 0), Status::Failed);
}

TEST(SurfaceBlit, FillsPackedVideoFromAnyPixelOn) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142})
        for (const SurfaceFormat format : {YUY2, UYVY}) {
            BlitBed bed(chip);
            const OwnedSurface video = bed.MakePlain(format, {7, 7, 7});
            ASSERT_EQ(FillByDrawing(*video, {5, 2, 9, 4}, 0x00102030), Status::Ok);
            // Pixel 4 keeps its luma. Pixels 8 and 9 share colours, which belong to the second one.
            constexpr std::array kPacked{7, 0x20, 0x10, 0x30, 0x10, 0x20, 0x10, 0x30, 0x10, 7, 7, 7};
            for (uint32_t i = 0; i < kPacked.size(); ++i) {
                const uint32_t byte = 8 + (format == YUY2 ? i : i ^ 1);
                EXPECT_EQ(bed.At(*video, 0, byte, 3), kPacked[i]) << i;
            }
            EXPECT_EQ(bed.At(*video, 0, 14, 4), 7);
        }
}

TEST(SurfaceBlit, WeavesFields) {
    BlitBed bed(sim::kChip135);
    const OwnedSurface frame = bed.Make(kWidth, kHeight, NV12);
    const OwnedSurface top = bed.MakePlain(NV12, {40, 50, 60}, kWidth, kHeight / 2);
    const OwnedSurface bottom = bed.MakePlain(NV12, {70, 80, 90}, kWidth, kHeight / 2);
    bed.Row(*bottom, 0, 5)[9] = std::byte{1};
    const SurfaceRect all = WholeRect(*frame);
    const auto view = [](const OwnedSurface& surface) -> SurfaceView& {
        return *surface->GetPlane(PlaneRole::Frame);
    };
    EXPECT_EQ(WeaveFields(view(frame), view(top), view(bottom), all, all), Status::Ok);
    EXPECT_EQ(bed.At(*frame, 0, 9, 10), 40);
    EXPECT_EQ(bed.At(*frame, 0, 9, 11), 1);
    EXPECT_EQ(bed.At(*frame, 0, 10, 31), 70);
    EXPECT_EQ(bed.At(*frame, 1, 8, 6), 50);
    EXPECT_EQ(bed.At(*frame, 1, 8, 7), 80);
    EXPECT_EQ(WeaveFields(view(frame), view(top), view(bottom), all, {0, 0, 8, 8}), Status::Failed);
}

TEST(SurfaceBlit, LeavesTheRestToTheHost) {
    BlitBed bed(sim::kChip146);
    const OwnedSurface source = bed.Make(kWidth, kHeight, X8), target = bed.Make(kWidth, kHeight, X8);
    std::ranges::fill(bed.Row(*source, 0, 3), std::byte{77});
    EXPECT_EQ(BlitSurface(*target, *source), Status::Ok);
    EXPECT_EQ(bed.At(*target, 0, 9, 3), 77);
    EXPECT_EQ(BlitSurface(*target, *source, {.rotation = 90}), Status::Failed);
    // It would take the bytes for colours.
    const OwnedSurface picture = bed.Make(kWidth, kHeight, XRGB8888);
    EXPECT_NE(BlitSurface(*picture, *source), Status::Ok);
    EXPECT_NE(BlitSurface(*source, *picture), Status::Ok);
}

TEST(SurfaceBlit, NeverShowsPicturesUnturnedInstead) {
    BlitBed bed(sim::kChip130);
    const OwnedSurface fields = bed.Make(kWidth, kHeight, NV12Stacked), frame = bed.MakeNv12(kWidth, kHeight);
    const OwnedSurface target = bed.Make(kWidth, kHeight, NV12);
    for (const OwnedSurface* const source : {&fields, &frame})
        EXPECT_EQ(BlitSurface(*target, **source, {.shrinksByPhases = true, .rotation = 180}), Status::Failed);
}

}  // namespace
}  // namespace mmd::surface_blit_test
