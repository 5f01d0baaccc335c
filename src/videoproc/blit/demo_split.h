#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "module/device_base.h"
#include "module/device_parts.h"
#include "videoproc/blit/demo_logo.h"
#include "videoproc/blit/video_process.h"

namespace mmd {

/// What the video processors of a device share for it: players make new ones for each film, or more often.
struct DemoParts : ForAnyThread {
    static constexpr int64_t kNever = -1;

    explicit DemoParts(GpuDevice& device) : logo(device) {}

    DemoLogo logo;
    std::atomic<int64_t> firstBlit = kNever;  ///< several threads may show films
};

/// A video processor that can show what it is good for: the right half of a picture as usual, the left one,
/// or all of it, as if no feature ran.
class DemoSplit {
public:
    explicit DemoSplit(GpuDevice& device)
        : device_(device), shared_(device.Get<DemoParts>()), usual_(device) {}

    /// Only the main one of several videos demonstrates something.
    Status Blit(VideoSurface& target, const BlitParams& params, bool isMain = true);
    /// Drops all history.
    void DropHistory() { usual_.DropHistory(); }

private:
    enum class Mode : uint8_t { Off, Plain, Split };

    Mode FindMode() const;
    Status Compare(VideoSurface& target, const BlitParams& params, Mode mode);
    Status BlitHalf(VideoSurface& target, const BlitParams& params, Mode mode, bool isPlain);
    void ReportShown();

    GpuDevice& device_;
    DemoParts& shared_;
    VideoProcess usual_;
    std::unique_ptr<VideoProcess> plain_;  ///< once it is needed
};

}  // namespace mmd
