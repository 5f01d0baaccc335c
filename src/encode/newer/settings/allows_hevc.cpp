#include "encode/newer/settings/allows_hevc.h"

#include "services/settings.h"

namespace mmd {

bool AllowsHevc(const Settings& settings) {
    // Bits 0 and 1 of these allow HEVC for applications of partners.
    const uint32_t partners =
        settings.GetValue(Setting::VForceWimH265OEM) | settings.GetValue(Setting::VForceWimH265ISV);
    return settings.IsOn(Setting::VForceWimH265) || settings.IsOn(Setting::VForceWimH265MAIN10) ||
           (partners & 3) != 0;
}

}  // namespace mmd
