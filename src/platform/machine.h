#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "mmd/guid.h"
#include "platform/desktop.h"
#include "platform/event_log.h"
#include "platform/power.h"
#include "platform/power_settings.h"
#include "platform/process.h"
#include "platform/settings_store.h"
#include "platform/sync.h"
#include "platform/system.h"

namespace mmd::platform {

/// Compares names of keys and values without regard to letter case.
struct IgnoringCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

/// A description of the computer, for what the system lacks (registry, names of displays, power schemes), and
/// functions that get what the library reports. Tests make their own; else it is in a file (machine_file.h).
struct Machine {
    Machine();  // not inline, as hundreds of tests create one, and would take longer to compile
    Machine(const Machine&);
    Machine(Machine&&) noexcept;
    Machine& operator=(const Machine&);
    Machine& operator=(Machine&&) noexcept;
    ~Machine();

    std::string systemDirectory{};     ///< if empty, the library's own folder
    std::string temporaryDirectory{};  ///< if empty, a folder of the user's in TMPDIR, or else in /tmp
    SystemVersion system{10, 0, 0};
    bool composition = true;  ///< the system composes the desktop from the windows' pictures
    /// At first one display of 1920 x 1080 pixels with 32 bits each, progressive, at 60 Hz.
    std::vector<Display> displays{{.name = "\\\\.\\DISPLAY1",
                                   .attached = true,
                                   .current = {1920, 1080, 32, 60, false},
                                   .modes = {{1920, 1080, 32, 60, false}}}};
    /// Window and name of its display; all others are on the first display.
    std::map<uint64_t, std::string> windows{};
    PowerStatus power{1, 255};  ///< on mains; the battery is unknown
    Guid scheme = kBalancedScheme;
    /// Setting, and its index on mains and on battery.
    std::map<Guid, std::pair<uint32_t, uint32_t>> schemeValues{};
    /// Registry keys and their values. `*\NAME` stands for all keys that end with `NAME`.
    std::map<std::string, std::vector<StoredValue>, IgnoringCase> keys{};
    std::optional<ProcessInfo> process{};              ///< if empty, the real process
    std::map<std::string, std::string> environment{};  ///< replaces the real environment's variables
    /// Libraries that are used instead of files: symbols and their addresses.
    std::map<std::string, std::map<std::string, void*>> libraries{};
    /// Get events and debug output, instead of the system. They may be empty.
    std::function<void(const LogEvent&)> onEvent{};
    std::function<void(std::string_view)> onDebugOutput{};

    /// Sets a value, instead of an earlier one with the same name.
    void SetValue(std::string_view key, StoredValue value);
    void SetText(std::string_view key, std::string_view name, std::string_view value);
};

/// Begin and end the process's use of this folder's functions. `AttachPlatform` reads the description in the
/// user's file, and `DetachPlatform` discards it and ends all threads. Both can be called repeatedly.
void AttachPlatform();
void DetachPlatform();

/// Replaces the machine's description until the end of the scope. Create it before the library is attached,
/// and destroy it after that is detached. Change the description only while no other thread reads it.
class ScopedMachine {
public:
    explicit ScopedMachine(Machine machine);
    ~ScopedMachine();
    ScopedMachine(const ScopedMachine&) = delete;
    ScopedMachine& operator=(const ScopedMachine&) = delete;

    Machine* operator->() { return &machine_; }

    /// Reports a changed power setting to the library. Returns when all callbacks have returned.
    void ChangePower(const Guid& setting, std::vector<std::byte> data);

private:
    Machine machine_;
    const Machine* previous_;
};

/// Access to the current description: that of a `ScopedMachine`, of the user's file, or the defaults. It
/// can't be replaced meanwhile.
class MachineInForce {
public:
    MachineInForce();

    const Machine* operator->() const { return machine_; }

private:
    std::scoped_lock<Mutex> lock_;
    std::optional<Machine> defaults_;  ///< only if there is no other description
    const Machine* machine_;
};

}  // namespace mmd::platform
