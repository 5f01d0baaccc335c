#pragma once

#include <optional>

namespace mmd {

class GpuDevice;

/// Lives during a blit. What waited for the device's next blit is handled before, and no decision about video
/// quality comes in between.
class BlitNotices {
public:
    /// `isAutomatic`: the application lets the driver improve its pictures. Empty if there are none.
    BlitNotices(GpuDevice& device, std::optional<bool> isAutomatic);
    BlitNotices(const BlitNotices&) = delete;
    BlitNotices& operator=(const BlitNotices&) = delete;
    ~BlitNotices();

private:
    GpuDevice& device_;
};

}  // namespace mmd
