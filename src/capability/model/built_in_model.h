#pragma once

#include <cstdint>
#include <optional>

#include "capability/model/model_tables.h"

namespace mmd {

/// Makes the data of the capability model for a class from the library's own tables. Empty for classes
/// without any.
std::optional<ModelTables> MakeBuiltInModel(uint32_t capabilityClass);

}  // namespace mmd
