#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "capability/model/model_tables.h"

namespace mmd {

/// Reads the class from "oxqumd6a.xml" in the process's folder. Empty when there is no file, it is damaged or
/// it lacks the class.
std::optional<ModelTables> ReadModelFile(uint32_t capabilityClass);
/// The same from the file's text.
std::optional<ModelTables> ParseModel(std::string_view text, uint32_t capabilityClass);

}  // namespace mmd
