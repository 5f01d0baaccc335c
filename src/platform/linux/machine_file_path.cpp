#include <cstdlib>

#include "platform/machine_file.h"

namespace mmd::platform {

// `secure_getenv` ignores the environment if the program has more rights than its user. The file contains the
// folder from which libraries are loaded, so the user must not choose it then.
std::string MachineFilePath() {
    if (const char* path = secure_getenv("MMD_MACHINE")) return path;
    constexpr const char* kName = "/mmd/machine.ini";
    if (const char* folder = secure_getenv("XDG_CONFIG_HOME"); folder && *folder) {
        return std::string(folder) + kName;
    }
    if (const char* home = secure_getenv("HOME")) return std::string(home) + "/.config" + kName;
    return {};
}

}  // namespace mmd::platform
