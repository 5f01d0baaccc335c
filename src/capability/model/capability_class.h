#pragma once

#include <cstdint>

namespace mmd {

// A capability class is the number of a group of GPUs that follow the same rules for video quality.

/// The class of GPUs that have neither a capability model nor use cases.
inline constexpr uint32_t kUnmodelledClass = 20;

/// Returns the class of a GPU; 0 if it has none.
uint32_t CapabilityClassOf(uint32_t family, uint32_t revision, uint32_t deviceId);

/// Whether the GPU's use cases are calculated by the capability model, and not read from a table file: from
/// family 120 on, except for `kUnmodelledClass`, and on all GPUs if the settings say so (`wantsModel`).
bool UsesCapabilityModel(uint32_t family, uint32_t revision, uint32_t deviceId, bool wantsModel);

/// The kind of video stabilisation that the GPUs of a class have. The newer one has two modes.
enum class Stabilization : uint8_t { None, Older, Newer };
Stabilization StabilizationOf(uint32_t capabilityClass);

}  // namespace mmd
