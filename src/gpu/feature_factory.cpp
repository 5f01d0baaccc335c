#include "gpu/feature_factory.h"

#include "gpu/chip_quirks.h"
#include "module/adapter_info.h"

namespace mmd {

std::unique_ptr<FeatureFactory> FeatureFactory::CreateForAdapter(const AdapterInfo& info) {
    const auto variant = FindGpuVariant(info.GetFamilyId(), info.GetRevisionId());
    return variant ? std::make_unique<FeatureFactory>(*variant) : nullptr;
}

std::unique_ptr<ChipQuirks> FeatureFactory::CreateChipQuirks() const {
    return std::make_unique<ChipQuirks>(variant_);
}

}  // namespace mmd
