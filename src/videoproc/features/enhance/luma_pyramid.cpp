#include "videoproc/features/enhance/luma_pyramid.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numeric>
#include <utility>

#include "gpu/blit_module.h"
#include "gpu/counts_lock.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/pass_rows.h"

// Shaders draw the levels of the pyramid, each from the one below, and the first from luma. The CPU adds up
// the top one. A histogram takes three levels; black, white, mean and deviation take four.

namespace mmd {
namespace {

constexpr uint32_t kTopBlock = 256;  // pixels of luma for one of the top level, across and down

SurfaceRect BlocksFrom(float left, float top, float width, float height) {
    return {left, top, left + width, top + height};
}

/// Crops an area to blocks of 4 by 4 pixels, which the shaders measure as a whole: pixels outside of the area
/// mustn't count, so up to three at the left, right and bottom edge are left out. Shaders read words of four
/// pixels, so blocks have to begin with such a word; they can begin with any row.
SurfaceRect WholeBlocksOf(const SurfaceRect& area) {
    const float left = std::ceil(area.left / 4) * 4;
    return {left, area.top, std::max(std::floor(area.right / 4) * 4, left),
            area.top + std::floor((area.bottom - area.top) / 4) * 4};
}

/// The distance of two lines in texture coordinates, which the shaders that measure blocks need.
std::array<float, 4> LineStep(const HwSurface& source) { return {0, 1 / static_cast<float>(source.height)}; }

/// Calls `take` for each element in the first `width` columns and `height` rows. Waits for the GPU.
template <typename Element, typename Take>
Status ReadElements(VideoSurface& surface, uint32_t width, uint32_t height, Take take) {
    const CountsLock lock(surface);
    if (lock.Result() != Status::Ok) return lock.Result();
    const HwSurface& plane = *surface.MainPlane();
    for (uint32_t y = 0; y < height; ++y) {
        const std::byte* const row = plane.cpuAddress + size_t{plane.pitch} * plane.bytesPerElement * y;
        for (uint32_t x = 0; x < width; ++x) {
            Element element;
            std::memcpy(&element, row + sizeof(Element) * x, sizeof(Element));
            take(element);
        }
    }
    return Status::Ok;
}

/// Calls `take` for each element of a surface of the top level.
template <typename Element, typename Take>
Status ReadTop(VideoSurface& top, Take take) {
    return ReadElements<Element>(top, top.GetWidth(), top.GetHeight(), take);
}

/// The size of two by two elements in texture coordinates, which the shaders that count luma need.
constexpr std::array<float, 4> StepOfTwo(uint32_t width, uint32_t height) {
    return {2 / static_cast<float>(width), 2 / static_cast<float>(height)};
}

/// Constants for `CountBlockLumas`: for each of 16 counts the value that adds 1 to it, and then the values
/// that add 16. Four counts share a 32-bit component, a byte each.
constexpr auto kLumaCounts = [] {
    std::array<ConstantRegister, 1 + 32> constants{};
    for (uint32_t i = 0; i < 32; ++i) {
        const uint32_t added = i < 16 ? 1 : 16, count = i % 16;
        constants[1 + i].index = 1 + i;
        constants[1 + i].value[count / 4] = added << 8 * (count % 4);
    }
    return constants;
}();

/// Converts a number of block histograms, 16 bytes each, to elements of the plane.
float ElementsOf(const HwSurface& plane, uint32_t counts) {
    const auto elements = static_cast<float>(plane.GetWidthInFormat(HwFormat::R32G32B32A32));
    return static_cast<float>(counts * plane.width) / elements;
}

}  // namespace

Status CountBlockLumas(GpuDevice& device, const PassList<const HwSurface*>& counts, const HwSurface& luma,
                       const SurfaceRect& area) {
    const auto across = static_cast<uint32_t>(DivideUp(static_cast<uint32_t>(area.right - area.left), 16)),
               down = static_cast<uint32_t>(DivideUp(static_cast<uint32_t>(area.bottom - area.top), 8));
    // The image ends with the area, so that the shader counts nothing beyond it.
    const TextureSize end{static_cast<uint32_t>(area.right), static_cast<uint32_t>(area.bottom)};
    auto constants = kLumaCounts;
    constants[0].value = std::bit_cast<std::array<uint32_t, 4>>(StepOfTwo(end.width, end.height));
    return RunPass(device, passes::kCountLuma,
                   {.targets = counts,
                    .images = {&luma},
                    .to = {0, 0, ElementsOf(*counts[0], across), static_cast<float>(down)},
                    .from = BlocksFrom(area.left, area.top, static_cast<float>(16 * across),
                                       static_cast<float>(8 * down)),
                    .sizes = {end},
                    .constants = constants});
}

Status SumBlockCounts(GpuDevice& device, const ShaderPass& pass, const PassList<const HwSurface*>& sums,
                      const PassList<const HwSurface*>& counts, uint32_t width, uint32_t height) {
    // 4 by 8 blocks of 16 by 8 pixels make one of 64 by 64, and 4 by 4 of these make one of 256 by 256.
    const uint32_t rows = pass.shader == Shader::JoinBlockCounts ? 8 : 4;
    const auto across = static_cast<uint32_t>(DivideUp(width, 4)),
               down = static_cast<uint32_t>(DivideUp(height, rows));
    const HwSurface& source = *counts[0];
    const auto constants = FloatConstants({StepOfTwo(source.GetWidthInFormat(HwFormat::R32), source.height)});
    return RunPass(device, pass,
                   {.targets = sums,
                    .images = counts,
                    .to = {0, 0, ElementsOf(*sums[0], across), static_cast<float>(down)},
                    .from = {0, 0, ElementsOf(source, 4 * across), static_cast<float>(rows * down)},
                    .constants = constants});
}

LumaPyramid::Size LumaPyramid::Size::DividedBy(uint32_t across, uint32_t down) const {
    return {static_cast<uint32_t>(DivideUp(width, across)), static_cast<uint32_t>(DivideUp(height, down))};
}

/// Prepares for an area. If that, the measurement or the protection is new, there is no last picture to read.
void LumaPyramid::StartFor(const SurfaceRect& rect, Measurement measurement, bool isProtected) {
    const Size area{static_cast<uint32_t>(rect.right - rect.left),
                    static_cast<uint32_t>(rect.bottom - rect.top)};
    if (area == area_ && measurement == measurement_ && isProtected == isProtected_) return;
    if (measurement != measurement_ || isProtected != isProtected_)
        for (auto& tops : tops_)
            for (OwnedSurface& top : tops) top.reset();
    measurement_ = measurement;
    isProtected_ = isProtected;
    area_ = area;
    ready_.reset();
    hasLast_ = false;
}

/// Makes one of `levels_`, filled with `value`, unless it fits the area already.
Status LumaPyramid::EnsureLevel(OwnedSurface& surface, const Size& size, SurfaceFormat format,
                                uint32_t value) {
    const auto level = static_cast<size_t>(&surface - levels_.data());
    if (ready_[level]) return Status::Ok;
    // Only the GPU uses the levels, but those of histograms lie where the CPU could read them, too.
    const HeapType heapType = measurement_ == Measurement::Histogram ? HeapType::Dynamic : HeapType::GpuOnly;
    Status status = EnsureScratch(device_, surface, size.width, size.height, format,
                                  PictureRequest(isProtected_, heapType));
    // Passes read whole blocks, which may be larger than what the level below has drawn.
    if (status == Status::Ok) status = FillSurface(*surface, value);
    ready_[level] = status == Status::Ok;
    return status;
}

/// Makes `count` surfaces of the top level for the next picture, from number `first` on, unless they fit.
Status LumaPyramid::EnsureTops(size_t first, size_t count, SurfaceFormat format) {
    const Size size = area_.DividedBy(kTopBlock, kTopBlock);
    Status status = Status::Ok;
    for (size_t i = first; i < first + count && status == Status::Ok; ++i) {
        OwnedSurface& top = tops_[present_][i];
        if (!top || !top->FitPicture(size.width, size.height))
            status = CreateSurface(device_, top, size.width, size.height, format,
                                   CountsRequest(isProtected_, HeapType::Upload));
    }
    return status;
}

Status LumaPyramid::Count(const HwSurface& luma, const SurfaceRect& area,
                          std::optional<CoarseHistogram>& last) {
    constexpr SurfaceFormat kCounts = SurfaceFormat::X32B32G32R32F;
    constexpr size_t kTops = 8;
    using Counts = std::array<uint32_t, 4>;
    last.reset();
    StartFor(area, Measurement::Histogram, luma.IsProtected());
    const Size blocks = area_.DividedBy(16, 8), groups = area_.DividedBy(64, 64);
    const Size tops = area_.DividedBy(kTopBlock, kTopBlock);

    // The three levels have a histogram of 32 counts for 16 by 8, 64 by 64 and 256 by 256 pixels. The first
    // spreads it over two surfaces, with a byte for each count, the others over eight, with 32 bits.
    Status status = EnsureTops(0, kTops, kCounts);
    for (size_t i = 0; i < 2 && status == Status::Ok; ++i)
        status = EnsureLevel(levels_[i], {kTopBlock / 16 * tops.width, kTopBlock / 8 * tops.height}, kCounts);
    for (size_t i = 2; i < 2 + kTops && status == Status::Ok; ++i)
        status =
            EnsureLevel(levels_[i], {kTopBlock / 64 * tops.width, kTopBlock / 64 * tops.height}, kCounts);
    if (status != Status::Ok) return status;

    const PassList<const HwSurface*> first{levels_[0]->MainPlane(), levels_[1]->MainPlane()};
    status = CountBlockLumas(device_, first, luma, area);

    const auto planes = [](std::span<const OwnedSurface> all) {
        return PassList<const HwSurface*>{all[0]->MainPlane(), all[1]->MainPlane(), all[2]->MainPlane(),
                                          all[3]->MainPlane(), all[4]->MainPlane(), all[5]->MainPlane(),
                                          all[6]->MainPlane(), all[7]->MainPlane()};
    };
    const PassList<const HwSurface*> second = planes(std::span(levels_).subspan(2, kTops));
    if (status == Status::Ok)
        status = SumBlockCounts(device_, passes::kCountLumaNext, second, first, blocks.width, blocks.height);
    if (status == Status::Ok)
        status = SumBlockCounts(device_, passes::kCountLumaLast, planes(tops_[present_]), second,
                                groups.width, groups.height);
    if (status != Status::Ok) return status;

    present_ = 1 - present_;
    // Sum the counts of the picture before. If the GPU is late or hangs, `last` stays empty.
    if (std::exchange(hasLast_, true)) {
        CoarseHistogram histogram{};
        uint64_t total = 0;
        for (size_t i = 0; i < kTops && status == Status::Ok; ++i) {
            std::array<uint64_t, 4> sums{};
            status = ReadTop<Counts>(*tops_[present_][i], [&](const Counts& counts) {
                for (size_t k = 0; k < sums.size(); ++k) sums[k] += counts[k];
            });
            for (size_t k = 0; k < sums.size(); ++k) histogram[4 * i + k] = static_cast<float>(sums[k]);
            total = std::accumulate(sums.begin(), sums.end(), total);
        }
        const bool isPossible = total <= uint64_t{area_.width} * area_.height;
        if (status == Status::Ok && isPossible) last = histogram;
    }
    return Status::Ok;
}

/// Two values that are drawn together on each level: darkest and brightest luma, or sum and sum of squares.
struct LumaPyramid::Pair {
    const ShaderPass& first;  ///< draws the lowest level from luma
    const ShaderPass& next;   ///< draws a level from the one below
    SurfaceFormat format;
    size_t levels, tops;  ///< indices of the first surface in `levels_` and `tops_`
    uint32_t outside;     ///< fills the first surface where nothing is drawn, so that it doesn't count
};

/// Draws all levels of a pair. Each has a pixel for 4 by 4 of the level below, or of luma.
Status LumaPyramid::Draw(const Pair& pair, const HwSurface& luma, const SurfaceRect& area) {
    constexpr uint32_t kTopLevel = 3;
    PassList<const HwSurface*> sources{&luma};
    const Size tops = area_.DividedBy(kTopBlock, kTopBlock);
    for (uint32_t level = 0; level <= kTopLevel; ++level) {
        const uint32_t step = 4u << 2 * level;  // pixels of luma for one of this level, across and down
        // `size` is drawn. The surface may be larger (`whole`), as the next level reads full 4x4 blocks.
        const Size size = area_.DividedBy(step, step),
                   whole{tops.width * kTopBlock / step, tops.height * kTopBlock / step};
        const bool isTop = level == kTopLevel;
        OwnedSurface* const drawn = isTop ? &tops_[present_][pair.tops] : &levels_[pair.levels + 2 * level];
        Status status = isTop ? Status::Ok : EnsureLevel(drawn[0], whole, pair.format, pair.outside);
        if (status == Status::Ok && !isTop) status = EnsureLevel(drawn[1], whole, pair.format);
        if (status != Status::Ok) return status;
        const auto width = static_cast<float>(size.width), height = static_cast<float>(size.height);
        const SurfaceRect from = level == 0 ? BlocksFrom(area.left, area.top, 4 * width, 4 * height)
                                            : SurfaceRect{0, 0, 4 * width, 4 * height};
        const PassList<const HwSurface*> targets{drawn[0]->MainPlane(), drawn[1]->MainPlane()};
        status = RunPass(device_, level == 0 ? pair.first : pair.next,
                         {.targets = targets,
                          .images = sources,
                          .to = {0, 0, width, height},
                          .from = from,
                          .step = LineStep(*sources[0])});
        if (status != Status::Ok) return status;
        sources = targets;
    }
    return Status::Ok;
}

Status LumaPyramid::Measure(const HwSurface& luma, const SurfaceRect& picture,
                            std::optional<LumaStatistics>& last) {
    last.reset();
    const SurfaceRect area = WholeBlocksOf(picture);
    StartFor(area, Measurement::Statistics, luma.IsProtected());
    if (area_.width == 0 || area_.height == 0) return Status::Ok;
    constexpr Pair kLimits{passes::kBlockLimits, passes::kBlockLimitsNext, SurfaceFormat::X8, /*levels=*/0,
                           /*tops=*/0,           /*outside=*/0xFFFFFFFF};
    constexpr Pair kSums{passes::kBlockSums, passes::kBlockSumsNext, SurfaceFormat::XRGB8888, /*levels=*/6,
                         /*tops=*/2,         /*outside=*/0};
    Status status = EnsureTops(kLimits.tops, 2, kLimits.format);
    if (status == Status::Ok) status = EnsureTops(kSums.tops, 2, kSums.format);
    if (status == Status::Ok) status = Draw(kLimits, luma, area);
    if (status == Status::Ok) status = Draw(kSums, luma, area);
    if (status != Status::Ok) return status;

    present_ = 1 - present_;
    if (std::exchange(hasLast_, true)) {
        auto& tops = tops_[present_];
        uint32_t low = 255, high = 0;
        double sum = 0, squares = 0;
        status = ReadTop<uint8_t>(*tops[0], [&](uint8_t luma8) { low = std::min<uint32_t>(low, luma8); });
        if (status == Status::Ok)
            status =
                ReadTop<uint8_t>(*tops[1], [&](uint8_t luma8) { high = std::max<uint32_t>(high, luma8); });
        if (status == Status::Ok) status = ReadTop<float>(*tops[2], [&](float part) { sum += part; });
        if (status == Status::Ok) status = ReadTop<float>(*tops[3], [&](float part) { squares += part; });
        const double pixels = double{area.right - area.left} * (area.bottom - area.top);
        const double mean = sum * 255 / pixels;  // luma is 0 to 1 in both sums; 65025 is 255 squared
        const double variance = (squares * 65025 - mean * mean * pixels) / std::max(pixels - 1, 1.0);
        // In 8-bit steps, while `LumaStatistics` has ten bits. A GPU that hung may have left any numbers.
        const bool isPossible = mean >= 0 && mean < 256 && variance < 256 * 256;
        if (status == Status::Ok && isPossible)
            last = LumaStatistics{.black = 4 * low,
                                  .white = 4 * high,
                                  .mean = static_cast<uint32_t>(4 * mean),
                                  .spread = static_cast<uint32_t>(4 * std::sqrt(std::max(variance, 0.0))),
                                  .pixels = static_cast<uint32_t>(pixels)};
    }
    return Status::Ok;
}

Status ReadBlockSums(const std::array<VideoSurface*, 4>& surfaces, uint32_t width, uint32_t height,
                     std::array<float, 4>& sums) {
    Status status = Status::Ok;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        VideoSurface& surface = *surfaces[i];
        constexpr float kMostPixels = 32'768.0f * 32'768;  // of a picture; sums with more are ignored
        float sum = 0;
        const Status read =
            ReadElements<float>(surface, std::min(width, surface.GetWidth()),
                                std::min(height, surface.GetHeight()), [&](float number) { sum += number; });
        if (read != Status::Ok)
            status = read;
        else if (sum >= 0 && sum <= kMostPixels)
            sums[i] = sum;
    }
    return status;
}

}  // namespace mmd
