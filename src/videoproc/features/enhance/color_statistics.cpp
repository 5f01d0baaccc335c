#include "videoproc/features/enhance/color_statistics.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "gpu/counts_lock.h"
#include "services/bytes.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/passes/plane_part.h"

namespace mmd {
namespace {

constexpr uint32_t kColorBins = programs::kColorBins;

/// Writes numbers over old ones. `kWriteOnly` replaces the usual `kDiscard`, which hosts refuse for memory
/// that the GPU writes, too.
template <typename T>
Status WriteNumbers(VideoSurface& surface, const T& numbers) {
    return WriteBytes(surface, std::as_bytes(std::span(&numbers, 1)), VideoSurface::kWriteOnly);
}

}  // namespace

/// Makes all buffers anew, filled with zeros, but for the luma scale, which begins with 1.
Status ColorStatistics::MakeMemories(bool isProtected) {
    constexpr std::array<uint32_t, kMemories> kNumbers{
        3 * kColorBins, kColorBins, kColorBins, kColorBins, 4, 4, 1};  // 32-bit values, by `Memory`
    const SurfaceRequest counts = CountsRequest(isProtected);
    Status status = Status::Ok;
    for (size_t i = 0; i < kMemories && status == Status::Ok; ++i) {
        memories_[i].reset();
        status = EnsureSharedValues(device_, memories_[i], kNumbers[i], counts);
    }
    for (OwnedSurface& histograms : histograms_) {
        histograms.reset();
        if (status == Status::Ok) status = EnsureSharedValues(device_, histograms, kColorBins, counts);
    }
    return status == Status::Ok ? WriteNumbers(*memories_[LumaScale], model_.lumaScale) : status;
}

/// Begins a new model if the pictures have another size, or after `Restart`.
Status ColorStatistics::StartFor(const VideoSurface& source) {
    if (source.GetWidth() == width_ && source.GetHeight() == height_) return Status::Ok;
    width_ = height_ = 0;  // a failure below makes the next picture begin anew
    model_ = {};
    Status status = Status::Ok;
    // Players that play backwards restart with each picture, so the memory is cleared rather than made anew.
    const auto isKept = [&](const OwnedSurface& memory) {
        return memory && memory->IsProtected() == source.IsProtected();
    };
    if (std::ranges::all_of(memories_, isKept) && std::ranges::all_of(histograms_, isKept)) {
        for (size_t i = 0; i < kMemories && status == Status::Ok; ++i)
            status =
                ClearOnGpu(*memories_[i], i == LumaScale ? std::bit_cast<uint32_t>(model_.lumaScale) : 0);
        for (const OwnedSurface& histograms : histograms_)
            if (status == Status::Ok) status = ClearOnGpu(*histograms);
    } else {
        status = MakeMemories(source.IsProtected());
    }
    if (status != Status::Ok) return status;
    width_ = source.GetWidth();
    height_ = source.GetHeight();
    return status;
}

Status ColorStatistics::FindSkin(const HwSurface& table, VideoSurface& source, const SurfaceRect& area,
                                 float strength, bool usesCpu) {
    Status status = StartFor(source);
    if (status == Status::Ok) status = Learn(source, area, usesCpu);
    return status == Status::Ok ? FindAgain(table, strength) : status;
}

Status ColorStatistics::FindAgain(const HwSurface& table, float strength) const {
    return FindSkinColors(table, *histograms_[known_]->MainPlane(), Plane(HuePeak), Plane(SaturationPeak),
                          Plane(LumaScale), scale_, strength);
}

/// Counts the picture's colours on the GPU, and adapts the model to them. The CPU can't wait for these
/// counts, so it learns from those of the picture before.
Status ColorStatistics::Learn(VideoSurface& source, const SurfaceRect& area, bool usesCpu) {
    // Counts have 16 bits, and all samples (a byte of U and one of V) may have the same colour.
    constexpr uint64_t kMostCount = 65535;
    const HwSurface& chroma = *FindPlane(source, 1);
    const PlanePart part = FindPlanePart(chroma, area);
    scale_ =
        static_cast<uint32_t>(std::max<uint64_t>(DivideUp(part.Width() / 2 * part.Height(), kMostCount), 1));
    const HwSurface& histograms = *histograms_[present_]->MainPlane();
    Status status = ClearOnGpu(*memories_[Counts]);
    if (status == Status::Ok) status = CountColors(Plane(Counts), *source.MainPlane(), chroma, part);
    if (status == Status::Ok) status = PackColorCounts(histograms, Plane(Counts), scale_);
    known_ = usesCpu ? 1 - present_ : present_;  // the CPU learns from the last picture's histograms
    present_ = 1 - present_;
    if (status != Status::Ok) return status;
    if (usesCpu) return LearnOnCpu();
    return LearnSkin(histograms,
                     {Plane(Hues), Plane(SmoothHues), Plane(Saturations), Plane(HuePeak),
                      Plane(SaturationPeak), Plane(LumaScale)},
                     scale_);
}

/// Adapts `model_` to the histograms that the GPU has finished, and gives the result to the GPU.
Status ColorStatistics::LearnOnCpu() {
    std::array<uint16_t, 2 * kColorBins> packed;
    Status status = ReadCounts(*histograms_[present_], std::as_writable_bytes(std::span(packed)));
    if (status != Status::Ok) return Status::Ok;  // the model stays as it is
    float mean;                                   // of luma; it takes the space of the first two hues
    std::memcpy(&mean, packed.data(), sizeof(mean));
    programs::ColorHistogram hues{}, saturations;
    for (size_t i = 0; i < kColorBins; ++i) {
        if (i > 1) hues[i] = static_cast<float>(packed[i] * scale_);
        saturations[i] = static_cast<float>(packed[kColorBins + i] * scale_);
    }
    model_.Learn(hues, saturations, mean);
    status = WriteNumbers(*memories_[HuePeak], model_.hue);
    if (status == Status::Ok) status = WriteNumbers(*memories_[SaturationPeak], model_.saturation);
    if (status == Status::Ok) status = WriteNumbers(*memories_[LumaScale], model_.lumaScale);
    return status;
}

}  // namespace mmd
