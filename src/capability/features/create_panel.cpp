#include "capability/features/detailed_panel.h"
#include "capability/features/simple_panel.h"
#include "services/settings.h"

namespace mmd {

/// Makes the simple panel, or the detailed one if a setting says that the simple one isn't available.
std::unique_ptr<ControlPanel> CreateControlPanel(const Settings& settings) {
    if (settings.GetValue(Setting::QMXNextVideoSettings_NA) == 1)
        return std::make_unique<DetailedPanel>(settings);
    return std::make_unique<SimplePanel>(settings);
}

}  // namespace mmd
