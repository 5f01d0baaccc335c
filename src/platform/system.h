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
/// Whether the process runs in a virtual machine of the hypervisor with this vendor name, of 12 characters.
bool HasHypervisor(std::string_view vendor);
/// Whether this is a 32-bit process on a 64-bit system.
bool Is32BitOn64Bit();

}  // namespace mmd::platform
