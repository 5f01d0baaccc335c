#pragma once

#include <cstdint>
#include <vector>

#include "capability/model/model_tables.h"
#include "capability/model/shader_kinds.h"

namespace mmd {

// What the shaders and kernels of video-quality features cost, for the capability model.

inline constexpr double kSdPixels = 720 * 576, kHdPixels = 1920 * 1088, kUhdPixels = 3840 * 2160;

std::vector<const ShaderKind*> ShadersOf(uint32_t feature, uint32_t capabilityClass);

/// The cost of a shader or kernel for a picture. `isBest`: in the best mode, which reads the most planes.
ModelPass MakePass(const ShaderKind& kind, uint32_t capabilityClass, double pixels, bool isBest);

/// The cost of copying the finished picture to the largest display.
ModelPass MakeOutputPass();

}  // namespace mmd
