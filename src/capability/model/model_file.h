#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "capability/model/model_tables.h"

namespace mmd {

/// Reads the capability model's data for a class from the file "oxqumd6a.xml" in the current folder, for
/// developers. Empty if there is no file, it is damaged, or it doesn't have the class.
std::optional<ModelTables> ReadModelFile(uint32_t capabilityClass);
/// Like `ReadModelFile`, with the contents of the file.
std::optional<ModelTables> ParseModel(std::string_view text, uint32_t capabilityClass);

}  // namespace mmd
