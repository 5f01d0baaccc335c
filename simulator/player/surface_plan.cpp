#include "simulator/player/surface_plan.h"

#include <algorithm>
#include <numeric>
#include <tuple>

namespace sim {

std::vector<PlannedPicture> PlanSurfaces(const std::vector<PictureTimes>& pictures) {
    std::vector<size_t> order(pictures.size()), lastUse(pictures.size());
    std::iota(order.begin(), order.end(), size_t{0});
    std::ranges::sort(order, {},
                      [&](size_t i) { return std::tuple(pictures[i].period, pictures[i].orderCount); });
    std::ranges::transform(pictures, lastUse.begin(), &PictureTimes::lastUse);
    return PlanSurfaces(order, lastUse);
}

std::vector<PlannedPicture> PlanSurfaces(std::span<const size_t> order, std::span<const size_t> lastUse) {
    std::vector<PlannedPicture> places(lastUse.size(), {.shown = PlannedPicture::kNever});
    std::vector<size_t> needed(lastUse.begin(), lastUse.end());  // until this picture was decoded
    size_t decoded = 0;
    for (size_t shown = 0; shown < order.size(); ++shown) {
        // A picture can be shown once all before it are decoded.
        decoded = std::max(decoded, order[shown]);
        places[order[shown]].shown = std::min(places[order[shown]].shown, shown);
        needed[order[shown]] = std::max(decoded, needed[order[shown]]);
    }

    std::vector<size_t> busy;  // for each surface
    for (size_t i = 0; i < places.size(); ++i) {
        const auto free = std::ranges::find_if(busy, [i](size_t until) { return until < i; });
        places[i].surface = static_cast<uint32_t>(free - busy.begin());
        if (free == busy.end()) {
            busy.push_back(needed[i]);
        } else {
            *free = needed[i];
        }
    }
    return places;
}

std::vector<size_t> OrderOf(std::span<const PlannedPicture> places) {
    std::vector<size_t> order(places.size());
    for (size_t i = 0; i < places.size(); ++i) order[places[i].shown] = i;
    return order;
}

}  // namespace sim
