#pragma once

#include <cstdint>
#include <string_view>

namespace mmd::platform {

struct SystemVersion {
    uint32_t major = 0;
    uint32_t minor = 0;
    uint32_t servicePack = 0;
};

SystemVersion CurrentSystem();
/// Whether the process runs under the hypervisor with this 12-character vendor text.
bool HasHypervisor(std::string_view vendor);
bool Is32BitOn64Bit();

}  // namespace mmd::platform
