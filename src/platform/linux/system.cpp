#include "platform/system.h"

#include <sys/utsname.h>

#if defined(__x86_64__) || defined(__i386__)
#include <cpuid.h>
#endif

#include <array>
#include <cstring>

#include "platform/machine.h"
#include "platform/no_throw.h"

namespace mmd::platform {

SystemVersion CurrentSystem() {
    return OrNothing([] { return MachineInForce()->system; });
}

/// Compares the names that hypervisors report in the CPU's identification.
bool HasHypervisor([[maybe_unused]] std::string_view vendor) {
#if defined(__x86_64__) || defined(__i386__)
    // Hypervisors can have several interfaces, each 256 CPUID leaves after the last.
    for (uint32_t base = 0x40000000; base < 0x40010000; base += 0x100) {
        uint32_t lastLeaf = 0;
        std::array<uint32_t, 3> words{};
        __cpuid(base, lastLeaf, words[0], words[1], words[2]);
        std::array<char, sizeof(words)> text{};
        std::memcpy(text.data(), words.data(), sizeof(words));
        if (vendor == std::string_view(text.data(), text.size()) && lastLeaf >= base + 2) return true;
    }
#endif
    return false;
}

bool Is32BitOn64Bit() {
    if constexpr (sizeof(void*) == 8) return false;
    utsname system{};
    return uname(&system) == 0 && std::string_view(system.machine).ends_with("64");
}

}  // namespace mmd::platform
