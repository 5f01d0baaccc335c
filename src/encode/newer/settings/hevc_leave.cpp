#include "encode/newer/settings/hevc_leave.h"

#include "services/settings.h"

namespace mmd {

HevcLeave::HevcLeave(const Settings& settings)
    : flag_(settings.IsOn(Setting::VForceWimH265) || settings.IsOn(Setting::VForceWimH265MAIN10) ||
            ((settings.GetValue(Setting::VForceWimH265OEM) | settings.GetValue(Setting::VForceWimH265ISV)) &
             3) != 0) {}

}  // namespace mmd
