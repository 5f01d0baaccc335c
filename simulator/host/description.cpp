/*
 * Supplies the default display mode and driver values of a simulated host, and defines its
 * description's destructor.
 */
#include "simulator/host/description.h"

namespace sim {

std::vector<mmd::platform::DisplayMode> UsualDisplays() { return {{1920, 1080, 32, 60, false}}; }

std::map<std::string, std::string> UsualDriverValues() {
    return {{"ReleaseVersion", "1.0"}, {"Settings\\Device Description", "GPU"}};
}

HostDescription::~HostDescription() = default;

}  // namespace sim
