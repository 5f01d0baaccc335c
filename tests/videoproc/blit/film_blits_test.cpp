#include <array>
#include <map>
#include <memory>
#include <vector>

#include "capability/quality_manager.h"
#include "module/device_services.h"
#include "videoproc/blit/video_process.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/scaling/film_picture.h"

namespace mmd::film_blits_test {
namespace {

using enum SurfaceFormat;

constexpr uint32_t kWidth = 480, kHeight = 270;

struct Blit {
    const char* name;
    SurfaceRect to{0, 0, kWidth, kHeight};
    bool isUnscaled = false;
    bool isAdjusted = false;
    bool hasText = false;
    HostSampleFormat fields = HostSampleFormat::Progressive;
    SurfaceFormat film = NV12;
};
constexpr SurfaceRect kPart{20, 20, 20 + 320, 20 + 160};
constexpr Blit kBlits[] = {
    {.name = "scaled"},
    {.name = "unscaled", .to = kPart, .isUnscaled = true},
    {.name = "adjusted", .to = kPart, .isUnscaled = true, .isAdjusted = true},
    {.name = "letterboxed", .to = {0, 30, kWidth, kHeight - 30}},
    {.name = "with a text", .to = kPart, .isUnscaled = true, .hasText = true},
    {.name = "interlaced", .to = kPart, .isUnscaled = true, .fields = HostSampleFormat::EvenFieldFirst},
};

std::vector<std::byte> Show(FilmPictureBed& bed, SurfaceFormat format, const Blit& blit) {
    const OwnedSurface target = bed.Make(kWidth, kHeight + kHeight % 2, format),
                       text = bed.Make(64, 32, AYUV8888);
    for (uint32_t y = 0; y < 32; ++y) std::ranges::fill(bed.Row(*text, 0, y), std::byte{200});
    OwnedSurface other;
    if (blit.film != NV12) {
        other = bed.Make(bed.picture->GetWidth(), bed.picture->GetHeight(), blit.film);
        EXPECT_EQ(BlitSurface(*other, *bed.picture), Status::Ok);
    }
    VideoSurface& film = other ? *other : *bed.picture;
    BlitParams params{.target = {0, 0, kWidth, kHeight}, .background = 0xFF108080};
    if (blit.isAdjusted) params.colors = {.brightness = 10, .contrast = 1.2f, .hue = 30, .saturation = 0.8f};
    const SurfaceRect from =
        blit.isUnscaled ? SurfaceRect{40, 30, 40 + 320, 30 + 160} : WholeRect(*bed.picture);
    std::vector<BlitSample> samples{
        {.start = 400, .end = 800, .surface = &film, .source = from, .destination = blit.to}};
    samples[0].format.fields = blit.fields;
    if (blit.hasText) {
        samples.push_back(
            {.surface = text.get(), .source = {0, 0, 64, 32}, .destination = {60, 60, 124, 92}});
        samples[1].format.fields = HostSampleFormat::Overlay;
    }
    AddSamples(params, samples);
    // The user's settings and the features of the GPU's class are left out here.
    RecordBlit(film, params);
    EXPECT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    std::vector<std::byte> bytes;
    for (size_t plane = 0; plane < (IsTwoPlane420(format) ? 2u : 1u); ++plane)
        for (uint32_t y = 0; y < kHeight / (plane + 1); ++y) {
            const auto row = bed.Row(*target, plane, y);
            // For ten-bit formats, only the upper bytes, as eight-bit videos have nothing in the lower ones.
            for (size_t x = format == P010; x < kWidth * (format == XRGB8888 ? 4
                                                          : format == NV12   ? 1
                                                                             : 2);
                 x += format == P010 ? 2 : 1)
                bytes.push_back(row[x]);
        }
    return bytes;
}

double MeanDistance(const std::vector<std::byte>& a, const std::vector<std::byte>& b) {
    EXPECT_EQ(a.size(), b.size());
    double sum = 0;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        sum += std::abs(std::to_integer<int>(a[i]) - std::to_integer<int>(b[i]));
    return sum / static_cast<double>(a.size());
}

int CountChanges(const std::vector<std::byte>& a, const std::vector<std::byte>& b) {
    int count = 0;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) count += a[i] != b[i];
    return count;
}

TEST(FilmBlits, KeepTheirColorsAroundATextOnEachGpu) {
    constexpr Blit kFilms[] = {
        {.name = "unscaled", .to = kPart, .isUnscaled = true},
        {.name = "adjusted", .to = kPart, .isUnscaled = true, .isAdjusted = true},
        {.name = "letterboxed", .to = {0, 30, kWidth, kHeight - 30}},
        {.name = "scaled, adjusted", .isAdjusted = true},
        {.name = "interlaced", .fields = HostSampleFormat::EvenFieldFirst},
        {.name = "ten bits", .film = P010},
        {.name = "packed", .film = YUY2},
    };
    constexpr int kText = 64 * 32;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        FilmPictureBed bed(chip);
        for (const SurfaceFormat format : {XRGB8888, NV12, P010, YUY2})
            for (const Blit& film : kFilms) {
                if (format != XRGB8888 && !film.isUnscaled) continue;
                SCOPED_TRACE(testing::Message()
                             << chip.family << ' ' << film.name << " to " << GetSurfaceFormatName(format));
                Blit withText = film;
                withText.hasText = true;
                const int changes = CountChanges(Show(bed, format, film), Show(bed, format, withText));
                EXPECT_GT(changes, kText / 2);
                const int bytesOfTwo = format == XRGB8888 ? 6 : format == YUY2 ? 4 : 3;
                EXPECT_LE(changes, kText / 2 * bytesOfTwo);
            }
    }
}

TEST(FilmBlits, ShowRgbUnderATextOnPackedWindows) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        FilmPictureBed bed(chip);
        const Blit blit{.name = "of RGB", .hasText = true, .film = XRGB8888};
        Show(bed, YUY2, blit);
    }
}

TEST(FilmBlits, LookTheSameOnGpusThatGoTheSameWay) {
    std::vector<std::unique_ptr<FilmPictureBed>> beds;
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        beds.push_back(std::make_unique<FilmPictureBed>(chip));
    for (const SurfaceFormat format : {XRGB8888, NV12, P010})
        for (const Blit& blit : kBlits) {
            SCOPED_TRACE(testing::Message() << blit.name << " to " << GetSurfaceFormatName(format));
            // Newer GPUs use compute kernels, and each class of GPUs has its own scaling filters. One GPU
            // lacks the filter for chroma.
            using Way = std::array<uint32_t, 4>;
            std::map<Way, std::vector<std::byte>> shown;
            for (const auto& bed : beds) {
                const QualityManager& features = QualityOf(bed->device);
                Way way{UsesKernels(bed->device)};
                if (!blit.isUnscaled)
                    way = {way[0], features.QueryCurrent(VqFeature::Scaling), features.HasNewPrograms(),
                           KernelsOf(bed->device).Find(KernelName::ScaleChroma) != nullptr};
                const std::vector<std::byte> bytes = Show(*bed, format, blit);
                const auto [first, isNew] = shown.try_emplace(way, bytes);
                EXPECT_TRUE(isNew || first->second == bytes) << way[1] << ' ' << way[2];
            }
            for (const auto& [way, bytes] : shown)
                EXPECT_LT(MeanDistance(shown.begin()->second, bytes), 1.5) << way[0] << ' ' << way[1];
        }
}

}  // namespace
}  // namespace mmd::film_blits_test
