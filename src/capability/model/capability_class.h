#pragma once

#include <cstdint>

namespace mmd {

/// GPUs of this class are too old, or too plain, for the capability model.
inline constexpr uint32_t kUnmodelledClass = 20;

/// The group of GPUs that share one policy for video quality. 0 for those that none was made for.
uint32_t CapabilityClassOf(uint32_t family, uint32_t revision, uint32_t deviceId);

/// Whether the GPU's use cases come from the capability model: always from family 120 on, elsewhere when the
/// settings ask for it.
bool UsesCapabilityModel(uint32_t family, uint32_t revision, uint32_t deviceId, bool wantsModel);

/// How the GPUs of a class steady the camera. Newer ones have two ways.
enum class Stabilization : uint8_t { None, Older, Newer };
Stabilization StabilizationOf(uint32_t capabilityClass);

}  // namespace mmd
