#pragma once

#include <cstdint>
#include <vector>

#include "capability/model/model_tables.h"
#include "capability/model/shader_kinds.h"

namespace mmd {

inline constexpr double kSdPixels = 720 * 576, kHdPixels = 1920 * 1088, kUhdPixels = 3840 * 2160;

/// The shaders and kernels with which a class runs a feature.
std::vector<const ShaderKind*> ShadersOf(uint32_t feature, uint32_t capabilityClass);

/// One of them at work on a stream with pictures of this size. The best way to run a feature takes the most
/// planes.
ModelPass MakePass(const ShaderKind& kind, uint32_t capabilityClass, double pixels, bool isBest);

/// Copies the finished picture to the largest display.
ModelPass MakeOutputPass();

}  // namespace mmd
