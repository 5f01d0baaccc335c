#pragma once

#include <cstdint>
#include <optional>

#include "capability/model/cm_model_data.h"

namespace mmd {

/// What the library knows of the class by itself. Empty for classes without a model.
std::optional<CmModelData> MakeBuiltInModel(uint32_t capabilityClass);

}  // namespace mmd
