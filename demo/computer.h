#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "simulator/host/dx11_host.h"
#include "simulator/host/dx9_host.h"
#include "simulator/host/loaded_library.h"

/// A simulated computer whose display driver has loaded the library's file. No film gets better there unless
/// the caller's own settings, or these, say so.
class Computer {
public:
    using Settings = std::vector<std::pair<std::string, std::string>>;

    explicit Computer(const sim::Chip& chip, const Settings& settings = {});
    Computer(const Computer&) = delete;
    Computer& operator=(const Computer&) = delete;
    ~Computer();

    // Each throws when the library refuses.
    sim::Dx9Device& OpenDx9();
    sim::Dx11Device& OpenDx11();

    /// Whether the caller has described a computer.
    static bool IsDescribed();
    /// What the hosts and GPUs of all computers that are gone have noticed.
    static const std::vector<std::string>& Problems();

private:
    const sim::HostDescription description_;
    std::optional<sim::LoadedLibrary> library_;
    sim::Host host_{description_};
    sim::Dx9Host dx9_{host_};
    sim::Dx11Host dx11_{host_};
    mmd::AdapterCore* adapter_ = nullptr;
};

/// As they stand in a file.
std::string WordsOf(const Computer::Settings& settings, const char* separator = ", ");
