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
    bool isShown = true;
};

struct PlannedPicture {
    static constexpr size_t kNever = SIZE_MAX;

    size_t shown = 0;      // place in output order, the first one if it is shown again
    uint32_t surface = 0;  // free of any picture that is still referred to or still to be shown
};

/// Play the application that knows its whole film: pictures come and go in decoding order.
std::vector<PlannedPicture> PlanSurfaces(const std::vector<PictureTimes>& pictures);
/// `order` are the pictures as they are shown: some never, some more than once. `lastUse` as in PictureTimes.
std::vector<PlannedPicture> PlanSurfaces(std::span<const size_t> order, std::span<const size_t> lastUse);
/// The same for codecs whose pictures stay in slots until others take their place: what stands in a slot may
/// be shown or referred to.
template <typename Picture>
void PlaceInSurfaces(std::vector<Picture>& pictures, std::span<const size_t> order) {
    std::vector<size_t> lastUse(pictures.size());
    for (size_t i = 0; i < pictures.size(); ++i) {
        for (const size_t slot : pictures[i].slots) {
            if (slot < pictures.size()) lastUse[slot] = i;
        }
    }
    const std::vector<PlannedPicture> places = PlanSurfaces(order, lastUse);
    for (size_t i = 0; i < pictures.size(); ++i) static_cast<PlannedPicture&>(pictures[i]) = places[i];
}
/// The pictures as they are shown, none twice. One that shares its place with the next is part of it.
std::vector<size_t> OrderOf(std::span<const PlannedPicture> places);

}  // namespace sim
