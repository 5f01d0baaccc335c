#pragma once

#include <cstdint>

namespace mmd {

/// The state of the system's power management. -1 stands for values that the system hasn't reported yet.
struct PowerStateBlock {
    int32_t acLine = 0;  ///< 1 on mains, 0 on battery
    int32_t batteryPercent = 0;
    int32_t unused8[2]{};
    int32_t videoPlaybackLevel = 0;  ///< 1 power saving, 2 balanced, 3 video quality
    int32_t unused20 = 0;
    int32_t schemePersonality = 0;  ///< 1 power saver, 2 balanced, 3 high performance
};
static_assert(sizeof(PowerStateBlock) == 28);

}  // namespace mmd
