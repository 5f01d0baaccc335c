#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace sim {

/// What determines the output order and surface of a picture in streams with order counts.
struct PictureTimes {
    uint32_t period = 0;     // order counts restart in each period
    int32_t orderCount = 0;  // output order within the period
    size_t lastUse = 0;      // the last picture, in decoding order, that may refer to this one
    bool isShown = true;
};

/// Where a picture goes in output order and in memory.
struct PlannedPicture {
    static constexpr size_t kNever = SIZE_MAX;

    size_t shown = 0;      // index in output order; kNever: not shown
    uint32_t surface = 0;  // no other picture in it is still referenced or waits for output
};

/// Assigns surfaces as a player does, which needs few of them: a surface is reused once its picture is shown
/// and no longer referenced. Pictures are in decoding order.
std::vector<PlannedPicture> PlanSurfaces(const std::vector<PictureTimes>& pictures);
/// The same for a known output order, in which pictures may be missing or repeated. `lastUse` as in
/// `PictureTimes`.
std::vector<PlannedPicture> PlanSurfaces(std::span<const size_t> order, std::span<const size_t> lastUse);
/// The same for codecs with reference slots: a picture in a slot may still be shown or referenced.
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
/// Output order without repetitions. Of two fields in the same frame, only the second counts.
std::vector<size_t> OrderOf(std::span<const PlannedPicture> places);

}  // namespace sim
