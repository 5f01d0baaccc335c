#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "module/device_base.h"
#include "module/device_parts.h"
#include "videoproc/blit/demo_logo.h"
#include "videoproc/blit/video_process.h"

namespace mmd {

/// What all `DemoSplit` of a device share. It outlives them, as players make new ones for each video.
struct DemoParts : ForAnyThread {
    static constexpr int64_t kNever = -1;

    explicit DemoParts(GpuDevice& device) : logo(device) {}

    DemoLogo logo;
    std::atomic<int64_t> firstBlit = kNever;  ///< time of the first blit; several threads may show videos
};

/// A video processor with the demo modes of the control panel, in which users see what its features do: it
/// shows the left half of the picture, or all of it, without features, and the rest with them.
class DemoSplit {
public:
    explicit DemoSplit(GpuDevice& device)
        : device_(device), shared_(device.Get<DemoParts>()), usual_(device) {}

    /// `isMain`: of several videos, only the main one is shown in a demo mode.
    Status Blit(VideoSurface& target, const BlitParams& params, bool isMain = true);
    void DropHistory() { usual_.DropHistory(); }

private:
    /// `Plain`: the whole picture without features. `Split`: its left half.
    enum class Mode : uint8_t { Off, Plain, Split };

    Mode FindMode() const;
    Status Compare(VideoSurface& target, const BlitParams& params, Mode mode);
    Status BlitHalf(VideoSurface& target, const BlitParams& params, Mode mode, bool isPlain);
    void ReportShown();

    GpuDevice& device_;
    DemoParts& shared_;
    VideoProcess usual_;
    std::unique_ptr<VideoProcess> plain_;  ///< without features; made on demand
};

}  // namespace mmd
