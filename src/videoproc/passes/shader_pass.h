#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <source_location>
#include <span>
#include <vector>

#include "gpu/gpu_block_list.h"
#include "gpu/hw_surface.h"
#include "gpu/surface_rect.h"
#include "programs/shaders/names.h"
#include "services/fixed_list.h"
#include "services/status.h"

namespace mmd {

using programs::Shader;

/// How a program reads a picture. `Taps` loads a filter of four taps for the sampler.
enum class Reading : uint8_t { Nearest, Linear, Taps, LinearIfScaled };

struct PassImage {
    HwFormat format = HwFormat::None;  ///< `None` is the plane's own
    Reading reading = Reading::Nearest;
    ComponentSelects selects = kAllComponents;
    NumberClass numbers = NumberClass::Normalized;
    bool hasBorder = false;   ///< a colour lies around the picture, else its edge goes on
    bool isMirrored = false;  ///< or the picture itself, the other way round
    std::array<float, 4> border{};
};

struct PassTarget {
    HwFormat format = HwFormat::None;
    ChannelOrder order = ChannelOrder::Rgba;
    NumberKind number = NumberKind::Unset;
};

/// Where the source rectangle of a pass begins in the first texel that it shows.
enum class FirstTexel : uint8_t { Corner, Centre };

/// The planes of a pass, of which a program takes up to eight.
template <typename T>
using PassList = FixedList<T, 8>;

/// Columns or lines in elements that hold some pixels each, and which of these count.
struct Stretch {
    int32_t first = 0;
    int32_t last = 0;
    uint32_t pixels = 1;  ///< a bit for each
};
/// A row of pixels may begin and end in the middle of an element.
FixedList<Stretch, 3> StretchesOf(int32_t begin, int32_t end, int32_t perElement);

/// A program that draws one rectangle, and how it wants its planes.
struct ShaderPass {
    Shader shader{};
    uint32_t tag = 0;  ///< tells tools what kind of pass a submission holds; 0 for none
    FirstTexel texels{};
    PassList<PassImage> images{};
    PassList<PassTarget> targets{};
    uint32_t counted = 0;  ///< the image whose elements the source rectangle counts
    /// Targets whose elements hold several pixels: which components of each are drawn. The last one has some.
    /// Only passes that know it begin and end at any pixel.
    std::array<uint8_t, 4> pixels{};
};

/// Constants from the first place on.
ConstantList FloatConstants(std::initializer_list<std::array<float, 4>> values);

/// Where `Reading::Taps` has to read, so that what only moves comes from this place: its taps lean towards the
/// middle between two texels.
float PlaceForTaps(float place);

/// Binds a plane as the image of this unit. `Reading`s that depend on scaling count as not scaled.
void BindPassImage(BindingTable& table, const HwSurface& plane, uint32_t unit, const PassImage& image,
                   const TextureSize& size = {}, bool isScaled = false);

/// What a pass works on. Rectangles and sizes count elements of the planes, however a program sees them.
struct PassWork {
    PassList<const HwSurface*> targets{};
    PassList<const HwSurface*> images{};
    SurfaceRect to{};
    SurfaceRect from{};
    uint32_t rotation = 0;          ///< clockwise, in degrees
    PassList<TextureSize> sizes{};  ///< of images that end before their planes do
    std::span<const ConstantRegister> constants{};
    /// For programs that find other things at the corners of the rectangle.
    std::span<const ConstantRegister> corners{};
    /// What the program gets besides the corners. Those that draw several pixels at a time find the way from
    /// one to the next behind it.
    std::optional<std::array<float, 4>> step{};
};

/// Records the pass. `Failed` on GPUs that don't have its program. The log tells of failures by the caller's
/// place.
Status RunPass(GpuDevice& device, const ShaderPass& pass, const PassWork& work,
               const std::source_location& place = std::source_location::current());

}  // namespace mmd
