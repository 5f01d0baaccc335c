#include "videoproc/features/enhance/scene_change_detector.h"

#include <bit>
#include <string>

#include "gpu/counts_lock.h"
#include "gpu/instruments/perf_scope.h"
#include "gpu/pass_tags.h"
#include "gpu/surface_rect.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/debug_text.h"

namespace mmd {
namespace {

constexpr uint32_t kZonesAcross = 3;  // and down

}  // namespace

Status CountZoneLevels(GpuDevice& device, const HwSurface& counts, const HwSurface& luma, uint32_t width,
                       uint32_t height) {
    constexpr uint32_t kColumns = 32, kLines = 8;  // threads of a group
    constexpr uint32_t kRows = 16;                 // of groups, which go on below until the zone ends
    width /= 4;                                    // four pixels lie in an element
    const uint32_t zoneWidth = width / kZonesAcross, zoneHeight = height / kZonesAcross;
    if (zoneWidth == 0 || zoneHeight == 0) return Status::Failed;
    const bool isDeep = luma.format == HwFormat::R16;
    const auto inverse = [](uint32_t size) { return std::bit_cast<uint32_t>(1 / static_cast<float>(size)); };
    // The constants are the size of the picture, its inverse, the size of a zone, and the zones across.
    const PassImage pixels = IntegerImage(isDeep ? HwFormat::R16G16B16A16 : HwFormat::R8G8B8A8);
    return ComputePass(device, isDeep ? Shader::CountDeepZones : Shader::CountZones, pass_tag::kSceneChange)
        .Constants({{1, {width, height, 1}},
                    {2, {inverse(width), inverse(height), std::bit_cast<uint32_t>(1.0f)}},
                    {3, {zoneWidth}},
                    {4, {zoneHeight}},
                    {5, {kZonesAcross}}})
        .Image(luma, pixels)
        .Writes(counts)
        .ReportsSizesOnly()  // the shader expects zeros for other facts about its dispatch
        .Run({(zoneWidth + kColumns - 1) / kColumns, kRows}, {kColumns, kLines}, kZonesAcross * kZonesAcross);
}

/// Finds how much the histograms differ from the last ones, which they replace. HDR has a shader of its own.
Status CompareZoneLevels(GpuDevice& device, const BrightnessHistory& history, bool isHdr) {
    return ComputePass(device, isHdr ? Shader::CompareBrightZones : Shader::CompareZones,
                       pass_tag::kSceneChange)
        .Constants({{0, {}}})  // one register of zeros
        .Reads(history.counts)
        .Writes(history.before)
        .Writes(history.summary)
        .Writes(history.lastSummary)
        .Writes(history.result)
        .ReportsSizesOnly()
        .Run({kZonesAcross * kZonesAcross, 3}, {SceneChangeDetector::kLevels, 1});
}

/// Counts the luma of `zones` by `zones` parts of the plane.
Status CountZonesByKernel(GpuDevice& device, const HwSurface& histograms, const HwSurface& luma,
                          uint32_t zones) {
    constexpr uint32_t kColumns = 32;
    const uint32_t width = luma.GetWidthInFormat(HwFormat::R8) / 4 / zones, height = luma.height / zones;
    return KernelLaunch(device, KernelName::CountZones)
        .Buffer(histograms)
        .Image(luma, compute::ChannelOrder::RGBA, compute::ChannelType::UnsignedInt8)
        .Set(width, height, zones)
        .Run({AlignUp(width, kColumns), 128, zones * zones}, {kColumns, 8, 1});  // 16 groups of 8 lines
}

/// Runs `down` groups for each of `across` by `across` zones.
Status CompareZonesByKernel(GpuDevice& device, const BrightnessHistory& history, uint32_t levels,
                            uint32_t down, uint32_t across) {
    return KernelLaunch(device, KernelName::CompareZones)
        .Buffer(history.counts)
        .Buffer(history.before)
        .Buffer(history.summary)
        .Buffer(history.lastSummary)
        .Buffer(history.result)
        .Run({levels * across * across, down, 1}, {levels, 1, 1});
}

/// Makes the GPU's memory. The two kinds of programs keep summaries of different sizes.
Status SceneChangeDetector::MakeMemory(bool isProtected) {
    constexpr uint32_t kCounts = kZones * kLevels;
    const uint32_t summary = usesKernels_ ? 16 : 3;
    constexpr SurfaceFormat kWords = SurfaceFormat::XRGB8888;
    const Status status = EnsureSurface(device_, result_, summary, 1, kWords, CountsRequest(isProtected));
    if (status != Status::Ok) return status;
    return EnsureSurfaces(device_,
                          {{counts_, kCounts, 1, kWords},
                           {kept_, kCounts, 1, kWords},
                           {summaries_[0], summary, 1, kWords},
                           {summaries_[1], summary, 1, kWords}},
                          PictureRequest(isProtected));
}

/// Counts the luma of each zone into `counts_`.
Status SceneChangeDetector::Count(const HwSurface& luma, uint32_t width, uint32_t height) {
    if (usesKernels_) return CountZonesByKernel(device_, *counts_->MainPlane(), luma, kZonesAcross);
    const Status status = ClearOnGpu(*counts_);  // the shader adds to what is there
    return status == Status::Ok ? CountZoneLevels(device_, *counts_->MainPlane(), luma, width, height)
                                : status;
}

/// Counts the zones of the picture, and has the GPU compare them with those of the last one.
Status SceneChangeDetector::Measure(VideoSurface& picture, const SurfaceRect& area, bool isHdr) {
    const PerfScope section(device_, perf_section::kSceneChange);
    const HwSurface* const luma = FindPlane(picture, 0);
    if (!luma) return Status::Failed;
    Status status = MakeMemory(picture.IsProtected());
    if (status != Status::Ok) return status;

    const auto width = static_cast<uint32_t>(area.right - area.left),
               height = static_cast<uint32_t>(area.bottom - area.top);
    if (width < 4 * kZonesAcross || height < kZonesAcross) {
        pictures_ = 0;
        return ClearOnGpu(*result_);
    }
    status = Count(*luma, width, height);
    if (status != Status::Ok) return status;
    if (size_ != std::array{width, height}) pictures_ = 0;
    size_ = {width, height};
    current_ = 1 - current_;
    const BrightnessHistory history{.counts = *counts_->MainPlane(),
                                    .before = *kept_->MainPlane(),
                                    .summary = *summaries_[current_]->MainPlane(),
                                    .lastSummary = *summaries_[1 - current_]->MainPlane(),
                                    .result = *result_->MainPlane()};
    status = usesKernels_ ? CompareZonesByKernel(device_, history, kLevels, kZonesAcross, kZonesAcross)
                          : CompareZoneLevels(device_, history, isHdr);
    if (status == Status::Ok) ++pictures_;
    return status;
}

/// Reads how much the last two pictures differ, 0 to 1, into `value`. `picture` only gets a debug text.
Status SceneChangeDetector::GetValue(float& value, VideoSurface* picture) {
    value = 0;
    if (pictures_ <= 1) return Status::Ok;
    {
        const CountsLock lock(*result_);
        if (lock.Result() != Status::Ok) return lock.Result();
        ReadRecord(lock.Bytes(), value);
    }
    if (picture && TweaksOf(device_).GetBool("SceneChangeShown", false))
        DrawDebugTextOnPlane(device_, *FindPlane(*picture, 0),
                             "SceneChangeDetectorOut = " + std::to_string(value),
                             {.x = 6, .y = 44, .foreground = 255});
    return Status::Ok;
}

}  // namespace mmd
