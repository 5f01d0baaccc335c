#pragma once

#include <cstdint>
#include <optional>

#include "capability/model/model_tables.h"

namespace mmd {

/// Makes the capability model's data for a class from the library's own tables. Empty if they have none.
std::optional<ModelTables> MakeBuiltInModel(uint32_t capabilityClass);

}  // namespace mmd
