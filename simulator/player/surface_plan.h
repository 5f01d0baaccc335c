#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace sim {

/// What the order of pictures depends on.
struct PictureTimes {
    uint32_t period = 0;     // order counts start anew with each
    int32_t orderCount = 0;  // output order within the period
    size_t lastUse = 0;      // the last picture, in decoding order, that may refer to this one
};

struct PicturePlace {
    size_t shown = 0;      // place in output order
    uint32_t surface = 0;  // free of any picture that is still referred to or still to be shown
};

/// Plays the application that knows its whole film: pictures come and go in decoding order.
std::vector<PicturePlace> PlanSurfaces(const std::vector<PictureTimes>& pictures);

}  // namespace sim
