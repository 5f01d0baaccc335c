#pragma once

#include "capability/quality_manager.h"

namespace mmd {

/// Lives during a blit. What waited for the device's next blit is handled before, and no decision about video
/// quality comes in between. Those that other threads can't wait for change nothing that the blit sees.
class BlitNotices {
public:
    explicit BlitNotices(GpuDevice& device);
    BlitNotices(const BlitNotices&) = delete;
    BlitNotices& operator=(const BlitNotices&) = delete;
    ~BlitNotices();

private:
    GpuDevice& device_;
    std::optional<QualityManager::OwnModes> modes_;
};

}  // namespace mmd
