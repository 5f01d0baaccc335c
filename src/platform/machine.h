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

/// Keys and their values have one name whatever the case of its letters.
struct IgnoringCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

/// What this computer can't tell about itself, and where its services report to.
struct Machine {
    Machine();  // Not inline: hundreds of tests make one, and would take longer to compile.
    Machine(const Machine&);
    Machine(Machine&&) noexcept;
    Machine& operator=(const Machine&);
    Machine& operator=(Machine&&) noexcept;
    ~Machine();

    std::string systemDirectory{};     ///< empty: beside the library
    std::string temporaryDirectory{};  ///< empty: TMPDIR
    SystemVersion system{10, 0, 0};
    bool composition = true;
    std::vector<Display> displays{{.name = "\\\\.\\DISPLAY1",
                                   .attached = true,
                                   .current = {1920, 1080, 32, 60, false},
                                   .modes = {{1920, 1080, 32, 60, false}}}};
    std::map<uint64_t, std::string> windows{};  ///< window -> display name; others: the first display
    PowerStatus power{1, 255};
    Guid scheme = kBalancedScheme;
    std::map<Guid, std::pair<uint32_t, uint32_t>> schemeValues{};  ///< setting -> AC and DC index
    /// Settings; `*\NAME` serves any key that ends so.
    std::map<std::string, std::vector<StoredValue>, IgnoringCase> keys{};
    std::optional<ProcessInfo> process{};                             ///< unset: the real one
    std::map<std::string, std::string> environment{};                 ///< before the real one
    std::map<std::string, std::map<std::string, void*>> libraries{};  ///< built in, before files
    std::function<void(const LogEvent&)> onEvent{};
    std::function<void(std::string_view)> onDebugOutput{};

    /// Stores a value; it takes the place of one with the same name.
    void SetValue(std::string_view key, StoredValue value);
    void SetText(std::string_view key, std::string_view name, std::string_view value);
};

/// Begins and ends the process's use of this layer. Attaching puts the machine that the user's file describes
/// in force; detaching drops it and ends the threads that are left. Both may be called again and again.
void AttachPlatform();
void DetachPlatform();

/// Puts a machine in place of the present one until the end of the scope. Install it before the library
/// attaches, and let it outlive the detach. Change it only while no other thread asks.
class ScopedMachine {
public:
    explicit ScopedMachine(Machine machine);
    ~ScopedMachine();
    ScopedMachine(const ScopedMachine&) = delete;
    ScopedMachine& operator=(const ScopedMachine&) = delete;

    Machine* operator->() { return &machine_; }

    /// Reports a changed power setting. Returns after every callback has run.
    void ChangePower(const Guid& setting, std::vector<std::byte> data);

private:
    Machine machine_;
    const Machine* previous_;
};

/// The machine in force, for the services that answer from it. Others can't replace it meanwhile.
class MachineInForce {
public:
    MachineInForce();

    const Machine* operator->() const { return machine_; }

private:
    std::scoped_lock<Mutex> lock_;
    std::optional<Machine> defaults_;
    const Machine* machine_;
};

}  // namespace mmd::platform
