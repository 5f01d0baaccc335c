#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "simulator/host/description.h"

namespace quality {

using Settings = std::vector<std::pair<std::string, std::string>>;

/// The file with which hosts tell older GPUs which video features they may use ("use cases"). Without it
/// those GPUs apply none of the measured features.
class UseCases {
public:
    UseCases();
    UseCases(const UseCases&) = delete;
    UseCases& operator=(const UseCases&) = delete;
    ~UseCases();

    /// Describes a simulated computer that has this file.
    sim::HostDescription Describe(const sim::Chip& chip, const Settings& settings) const;

private:
    const std::filesystem::path folder_;
};

}  // namespace quality
