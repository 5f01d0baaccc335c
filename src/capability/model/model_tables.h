#pragma once

#include <cstdint>
#include <vector>

#include "mmd/capability_record.h"

namespace mmd {

/// Pixels or bytes, some of which grow with the displays.
struct ModelExtent {
    enum class Method : int32_t { Pixels = 1, OfLargestDisplay = 3, OfAllDisplays = 4 };

    /// Adds a picture. What has no known method counts nothing.
    void Add(Method method, double size) {
        if (method == Method::Pixels) fixed += size;
        if (method == Method::OfLargestDisplay) perLargestDisplay += size;
        if (method == Method::OfAllDisplays) perAllDisplays += size;
    }

    double fixed = 0;
    double perLargestDisplay = 0;  ///< for each of its pixels
    double perAllDisplays = 0;
};

/// A shader or kernel that a feature runs, and what it costs.
struct ModelPass {
    ModelExtent traffic{};  ///< bytes read and written
    bool isKernel = false;
    ModelExtent target{};  ///< the pixels that a shader draws
    double groups = 0;     ///< of a kernel
    double groupSize = 0;  ///< the work items of one
    double aluOps = 0;     ///< for each pixel or work item, as the next one
    double textureOps = 0;
    double registers = 1;
    double aluEfficiency = 1;
    double memoryEfficiency = 1;
};

/// One way to run a feature, and its price.
struct ModelValue {
    uint32_t value = 0;
    uint32_t priority = 1;  ///< 1: the best way
    double surfaceBytes = 0;
    std::vector<ModelPass> passes{};
};

/// A feature of a use case. The ways to run it stand in the order in which they are tried.
struct ModelFeature {
    uint32_t id = 0;
    uint32_t priority = 0;
    std::vector<ModelValue> values{};
};

/// A use case: which streams are shown, and the features that may run for them, the first ones first.
struct ModelUseCase {
    uint32_t type = 0;       ///< counted from 1; `UseCasePlanner` knows what each stands for
    uint32_t fixedRate = 0;  ///< frames per second; 0: that of the type
    double decodeBytes = 0;
    std::vector<ModelFeature> features{};
};

/// A set of features that run together or not at all.
struct ModelScenario {
    uint32_t code = 0;
    FeaturePart wanted{};
};

/// What a capability class can do: the limits, the use cases and their features.
struct ModelTables {
    uint32_t capabilityClass = 0;
    std::vector<CapabilityRecord> ceilings{};  ///< the first one limits the use cases
    std::vector<ModelUseCase> useCases{};
    std::vector<ModelScenario> scenarios{};
    bool hasClassRules = false;  ///< false for data from a file
};

}  // namespace mmd
