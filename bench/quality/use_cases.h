#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "simulator/host/description.h"

namespace quality {

using Settings = std::vector<std::pair<std::string, std::string>>;

/// The table with which hosts tell older GPUs what they may do. Without it, no film is improved there.
class UseCases {
public:
    UseCases();
    UseCases(const UseCases&) = delete;
    UseCases& operator=(const UseCases&) = delete;
    ~UseCases();

    /// A computer that has it.
    sim::HostDescription Describe(const sim::Chip& chip, const Settings& settings) const;

private:
    const std::filesystem::path folder_;
};

}  // namespace quality
