#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "module/device_parts.h"
#include "platform/sync.h"

namespace mmd {

class GpuDevice;

/// A value of an application's profile. A switch is on unless its first byte is 0.
struct ProfileValue {
    std::string name;
    uint32_t number = 0;

    bool IsOn() const { return (number & 0xFF) != 0; }
};
using VideoProfile = std::vector<ProfileValue>;

/// Finds out for which application the library works, and fetches the video settings that the kernel-mode
/// driver keeps for it. Each device has one.
class AppDetector : public ForAnyThread {
public:
    /// A process that plays a browser's media, and the profile of the page that it belongs to.
    struct ProcessProfile {
        int32_t process = -1;
        int32_t profile = -1;
    };

    explicit AppDetector(GpuDevice& device) : device_(device) {}

    /// The values of the application's profile; none when it has none or the profile is switched off. Empty
    /// when the application or its profile can't be told.
    std::optional<VideoProfile> LoadProfile(std::span<const ProcessProfile> processes);
    /// Tells the driver for whom a profile was fetched.
    void NotifyIfFetched();
    /// Tells it of a process that plays media for others.
    void SendPlayerNotice(uint32_t processId);

    /// Whether a conference is held. Asked only where the settings list web sites.
    bool IsLyncHost();
    bool HasUrlSetting() const;
    /// Whether the profile that was loaded last is switched on.
    bool IsProfileApplied() const;

private:
    bool Identify();
    std::vector<std::byte> FetchProfile(bool& hasFailed);
    void SendNotice(const std::string& text);

    GpuDevice& device_;
    mutable platform::Mutex lock_;
    std::string name_;
    std::vector<ProcessProfile> processes_;
    bool isBrowser_ = false;
    bool isFetched_ = false;
    bool isApplied_ = false;
};

}  // namespace mmd
