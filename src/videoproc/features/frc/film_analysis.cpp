/*
 * Launches one kernel in each function and returns the launch's status: one blurs a plane, one
 * counts luma levels by zone, and one compares such histograms with the last ones.
 */
#include "videoproc/features/frc/film_analysis.h"

#include "gpu/video_surface.h"
#include "services/bytes.h"
#include "videoproc/passes/kernel_launch.h"

namespace mmd {

// The pair only refers to the planes, so both surfaces must have a main plane and outlive the
// pair.
VectorPair PairOf(const VideoSurface& forward, const VideoSurface& backward) {
    return {*forward.MainPlane(), *backward.MainPlane()};
}

Status BlurFilm(GpuDevice& device, KernelName kernel, const HwSurface& target, const HwSurface& source) {
    constexpr uint32_t kColumns = 64, kRows = 4;
    const uint32_t words = source.GetWidthInFormat(HwFormat::R32);
    // The newer kernel's groups overlap by a word on each side.
    const uint32_t covered = kernel == KernelName::NewerBlur ? kColumns - 2 : kColumns;
    // Rounds up to whole groups, so that the last words are covered, too: 320 words take 5 groups
    // of the older kernel, but 6 of the newer one, whose groups advance by 62 words.
    return KernelLaunch(device, kernel)
        .Buffer(source)
        .Buffer(target)
        .Set(0u, words, source.height, target.GetPitchInFormat(HwFormat::R32),
             source.GetPitchInFormat(HwFormat::R32), 1.0f)
        .Run({DivideUp(words, covered) * kColumns, AlignUp(source.height, kRows), 1}, {kColumns, kRows, 1});
}

Status CountFilmZones(GpuDevice& device, const HwSurface& histograms, const HwSurface& luma, uint32_t zones) {
    constexpr uint32_t kColumns = 32;
    // An image element holds four pixels: 1920 by 1080 pixels with 4 zones each way give zones of
    // 120 elements by 270 rows. `zones` mustn't be 0.
    const uint32_t width = luma.GetWidthInFormat(HwFormat::R8) / 4 / zones, height = luma.height / zones;
    return KernelLaunch(device, KernelName::CountZones)
        .Buffer(histograms)
        .Image(luma, compute::ChannelOrder::RGBA, compute::ChannelType::UnsignedInt8)
        .Set(width, height, zones)
        .Run({AlignUp(width, kColumns), 128, zones * zones}, {kColumns, 8, 1});
}

// Each group has `levels` work items. With 4 for `across` and 2 for `down`, 16 by 2 groups run, as
// `across` is squared.
Status CompareFilmZones(GpuDevice& device, const FilmChange& change, uint32_t levels, uint32_t down,
                        uint32_t across) {
    return KernelLaunch(device, KernelName::CompareZones)
        .Buffer(change.histograms)
        .Buffer(change.lastHistograms)
        .Buffer(change.values)
        .Buffer(change.lastValues)
        .Buffer(change.result)
        .Run({levels * across * across, down, 1}, {levels, 1, 1});
}

}  // namespace mmd
