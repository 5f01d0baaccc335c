#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace sim {

/// What the order of pictures depends on, where the stream doesn't say when each is shown.
struct PictureTimes {
    uint32_t period = 0;     // order counts start anew with each
    int32_t orderCount = 0;  // output order within the period
    size_t lastUse = 0;      // the last picture, in decoding order, that may refer to this one
};

struct PicturePlace {
    static constexpr size_t kNever = SIZE_MAX;

    size_t shown = 0;      // place in output order, the first one if it is shown again
    uint32_t surface = 0;  // free of any picture that is still referred to or still to be shown
};

/// Play the application that knows its whole film: pictures come and go in decoding order.
std::vector<PicturePlace> PlanSurfaces(const std::vector<PictureTimes>& pictures);
/// `order` are the pictures as they are shown: some never, some more than once. `lastUse` as in PictureTimes.
std::vector<PicturePlace> PlanSurfaces(std::span<const size_t> order, std::span<const size_t> lastUse);
/// The pictures as they are shown, none twice.
std::vector<size_t> OrderOf(std::span<const PicturePlace> places);

}  // namespace sim
