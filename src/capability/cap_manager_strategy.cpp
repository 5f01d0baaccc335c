#include "capability/cap_manager_strategy.h"

namespace mmd {

std::unique_ptr<CapManagerStrategy> CreateCapManagerStrategy(const Settings&, StrategyKind&) {
    return std::make_unique<CapManagerStrategy>();
}

}  // namespace mmd
