#pragma once

#include <cstdint>
#include <optional>

#include "capability/model/model_tables.h"

namespace mmd {

/// What the library knows of the class by itself. Empty for classes without a model.
std::optional<ModelTables> MakeBuiltInModel(uint32_t capabilityClass);

}  // namespace mmd
