#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "simulator/host/dx11_host.h"
#include "simulator/host/dx9_host.h"
#include "simulator/host/loaded_library.h"

/// A simulated computer with a GPU of the kind `chip`, whose display driver has loaded the library. All
/// features that improve video are off unless `settings`, or the user's own settings file, switch them on.
class Computer {
public:
    using Settings = std::vector<std::pair<std::string, std::string>>;

    explicit Computer(const sim::Chip& chip, const Settings& settings = {});
    Computer(const Computer&) = delete;
    Computer& operator=(const Computer&) = delete;
    ~Computer();

    // Each throws if the library refuses the device.
    sim::Dx9Device& OpenDx9();
    sim::Dx11Device& OpenDx11();

    /// Whether the user has a settings file of his own (`MMD_MACHINE`), which may change what is shown.
    static bool IsDescribed();
    /// What the simulated hosts and GPUs of all closed computers have reported.
    static const std::vector<std::string>& Problems();

private:
    const sim::HostDescription description_;
    std::optional<sim::LoadedLibrary> library_;
    sim::Host host_{description_};
    sim::Dx9Host dx9_{host_};
    sim::Dx11Host dx11_{host_};
    mmd::AdapterCore* adapter_ = nullptr;
};

/// "name = value" for each setting, as in a settings file.
std::string WordsOf(const Computer::Settings& settings, const char* separator = ", ");
