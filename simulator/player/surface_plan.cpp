#include "simulator/player/surface_plan.h"

#include <algorithm>
#include <set>
#include <tuple>

namespace sim {

std::vector<PlannedPicture> PlanSurfaces(const std::vector<PictureTimes>& pictures) {
    constexpr size_t kMostWaiting = 16;  // most pictures that are reordered; more are a sign of damage
    std::vector<size_t> order, lastUse(pictures.size());
    std::set<std::tuple<uint32_t, int32_t, size_t>> waiting;
    const auto showNext = [&] {
        order.push_back(std::get<size_t>(*waiting.begin()));
        waiting.erase(waiting.begin());
    };
    for (size_t i = 0; i < pictures.size(); ++i) {
        if (pictures[i].isShown) waiting.emplace(pictures[i].period, pictures[i].orderCount, i);
        if (waiting.size() > kMostWaiting) showNext();
    }
    while (!waiting.empty()) showNext();
    std::ranges::transform(pictures, lastUse.begin(), &PictureTimes::lastUse);
    return PlanSurfaces(order, lastUse);
}

std::vector<PlannedPicture> PlanSurfaces(std::span<const size_t> order, std::span<const size_t> lastUse) {
    std::vector<PlannedPicture> places(lastUse.size(), {.shown = PlannedPicture::kNever});
    std::vector<size_t> needed(lastUse.begin(),
                               lastUse.end());  // picture whose decoding must end before the surface is free
    size_t decoded = 0;
    for (size_t shown = 0; shown < order.size(); ++shown) {
        // A picture can be shown once all before it in output order are decoded.
        decoded = std::max(decoded, order[shown]);
        places[order[shown]].shown = std::min(places[order[shown]].shown, shown);
        needed[order[shown]] = std::max(decoded, needed[order[shown]]);
    }

    std::vector<size_t> busy;  // by surface: picture until which it is needed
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
    std::vector<size_t> order;
    for (size_t i = 0; i < places.size(); ++i) {
        if (places[i].shown == PlannedPicture::kNever) continue;
        order.resize(std::max(order.size(), places[i].shown + 1));
        order[places[i].shown] = i;
    }
    return order;
}

}  // namespace sim
