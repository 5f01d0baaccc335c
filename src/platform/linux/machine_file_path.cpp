#include <cstdlib>

#include "platform/machine_file.h"

namespace mmd::platform {

// A program that runs with more rights than its user doesn't take the machine from that user: the file names
// the folder that libraries are loaded from.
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
