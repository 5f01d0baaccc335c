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

/// A named value of an application's profile, which holds the user's video settings for that application.
struct ProfileValue {
    std::string name;
    uint32_t number = 0;

    /// For switches, of which only the lowest byte counts.
    bool IsOn() const { return (number & 0xFF) != 0; }
};
using VideoProfile = std::vector<ProfileValue>;

/// Finds out which application uses the library, and gets that application's profile from the kernel-mode
/// driver. For a browser, the web page counts as the application. Each device has one.
class AppDetector : public ForAnyThread {
public:
    /// A process that plays a browser's media, and the number of its page's profile.
    struct ProcessProfile {
        int32_t process = -1;  ///< its id; -1 for none
        int32_t profile = -1;
    };

    explicit AppDetector(GpuDevice& device) : device_(device) {}

    /// Loads the application's profile. Returns an empty profile if the application has none or the user has
    /// switched it off, and nothing if the application can't be identified or the driver refuses. `processes`
    /// are the browser's player processes as the driver knows them.
    std::optional<VideoProfile> LoadProfile(std::span<const ProcessProfile> processes);
    /// Tells the driver the name of the application if its profile was fetched.
    void NotifyIfFetched();
    /// Tells the driver about a process that plays media for a browser.
    void SendPlayerNotice(uint32_t processId);

    /// Whether the application is a certain video conference, which shows decoded pictures without blits.
    /// False unless `HasUrlSetting`.
    bool IsLyncHost();
    /// Whether the setting `url0` has a value: the address of a web site whose videos are worth improving.
    bool HasUrlSetting() const;
    bool IsProfileApplied() const;

private:
    bool Identify();
    std::vector<std::byte> FetchProfile(bool& hasFailed);
    void SendNotice(const std::string& text);

    GpuDevice& device_;
    mutable platform::Mutex lock_;           ///< guards what follows
    std::string name_;                       ///< of the application; for browsers, the page's address
    std::vector<ProcessProfile> processes_;  ///< as the last `LoadProfile` got them
    bool isBrowser_ = false;
    bool isFetched_ = false;  ///< the driver had a profile
    bool isApplied_ = false;  ///< and it is switched on
};

}  // namespace mmd
