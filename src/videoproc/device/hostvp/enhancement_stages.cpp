#include <utility>

#include "videoproc/device/hostvp/enhancement_pipeline.h"

namespace mmd {
namespace {

template <typename... Stages>
EnhancementStages Make([[maybe_unused]] MmdDeviceBase& device) {
    EnhancementStages stages;
    (stages.push_back(std::make_unique<Stages>(device)), ...);
    return stages;
}

}  // namespace

EnhancementStages MakeEnhancementStages(MmdDeviceBase& device) { return Make<>(device); }

}  // namespace mmd
