#include <utility>

#include "videoproc/device/hostvp/enhancement_pipeline.h"
#include "videoproc/features/enhance/chroma_remapper.h"
#include "videoproc/features/enhance/contrast_stage.h"

namespace mmd {
namespace {

template <typename... Stages>
EnhancementStages Make(MmdDeviceBase& device) {
    EnhancementStages stages;
    (stages.push_back(std::make_unique<Stages>(device)), ...);
    return stages;
}

}  // namespace

EnhancementStages MakeEnhancementStages(MmdDeviceBase& device) {
    return Make<ChromaRemapper, ContrastStage>(device);
}

}  // namespace mmd
