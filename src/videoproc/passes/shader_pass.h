#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <source_location>
#include <span>

#include "gpu/gpu_block_list.h"
#include "gpu/hw_surface.h"
#include "gpu/surface_rect.h"
#include "programs/shaders/names.h"
#include "services/fixed_list.h"
#include "services/status.h"

namespace mmd {

using programs::Shader;

/// How a shader samples a plane: the nearest texel; bilinear; with four taps horizontally and vertically,
/// whose weights the pass loads into the GPU's sampler; or bilinear if the pass scales, else the nearest one.
enum class Reading : uint8_t { Nearest, Linear, Taps, LinearIfScaled };

/// How a shader reads an image. Beyond its edges, it gets the nearest pixel unless a member says otherwise.
struct PassImage {
    HwFormat format = HwFormat::None;  ///< how the plane's elements are read; `None`: as they are
    Reading reading = Reading::Nearest;
    /// Which component of an element each component of the shader's sample is.
    ComponentSelects selects = kAllComponents;
    NumberClass numbers = NumberClass::Normalized;
    bool hasBorder = false;         ///< outside is the colour `border`
    bool isMirrored = false;        ///< outside is the picture's mirror image; `hasBorder` goes first
    std::array<float, 4> border{};  ///< as components of a sample
};

/// How a shader writes one of its targets.
struct PassTarget {
    HwFormat format = HwFormat::None;  ///< how elements are written; `None`: as they are
    ChannelOrder order = ChannelOrder::Rgba;
    NumberKind number = NumberKind::Unset;  ///< `Unset`: as the plane's format has them
};

/// Where the first pixel of a pass samples the source: at the upper left corner of the first texel, or at its
/// centre. The sampler's filters need the centre, as at a corner they mix in the neighbours.
enum class FirstTexel : uint8_t { Corner, Centre };

/// The images or the targets of a pass. Shaders have up to eight.
template <typename T>
using PassList = FixedList<T, 8>;

/// Neighbouring elements in a row or column. Each has several pixels, of which the same ones are drawn.
struct Stretch {
    int32_t first = 0;
    int32_t end = 0;      ///< the element after the last one
    uint32_t pixels = 1;  ///< which pixels of each element, a bit for each
};
/// Divides the pixels from `begin` up to `end` into such stretches: elements that are drawn as a whole and,
/// before and after them, one of which only some pixels are drawn. `perElement`: pixels of an element.
FixedList<Stretch, 3> StretchesOf(int32_t begin, int32_t end, int32_t perElement);

/// A shader that draws a rectangle, and how it reads and writes its planes. `pass_rows.h` has a list of them.
struct ShaderPass {
    Shader shader{};
    uint32_t tag = 0;  ///< one of `pass_tag`, by which tools recognise the pass in a submission; 0 for none
    FirstTexel texels{};
    PassList<PassImage> images{};    ///< if the work has more, the last entry holds for them, too
    PassList<PassTarget> targets{};  ///< the same
    uint32_t sourceImage = 0;        ///< number of the image to which `PassWork::from` refers
    /// For each pixel that an element of the target holds, a mask of its components; 0 after the last pixel.
    /// {1, 14} are the two pixels of YUY2 (`kYuy2Pixels`), and {8} only draws alpha. With masks, passes can
    /// begin and end at any pixel. If all are 0, they draw whole elements.
    std::array<uint8_t, 4> pixels{};
};

/// Returns constants with these values, for a shader's registers from 0 on.
ConstantList FloatConstants(std::initializer_list<std::array<float, 4>> values);

/// Returns where `Reading::Taps` has to sample to show what is at `position`, in texels. Between texels, that
/// filter shifts pictures towards the middle, which would be visible if they are moved, but not scaled.
float PositionForTaps(float position);

/// Binds `plane` as image `unit` of the next draw or dispatch. `isScaled`: for `Reading::LinearIfScaled`.
void BindPassImage(BindingTable& table, const HwSurface& plane, uint32_t unit, const PassImage& image,
                   const TextureSize& size = {}, bool isScaled = false);

/// What a pass works on. Rectangles and sizes are in elements of the planes, whatever format the shader uses.
struct PassWork {
    PassList<const HwSurface*> targets{};
    PassList<const HwSurface*> images{};
    SurfaceRect to{};                               ///< what is drawn of all targets
    SurfaceRect from{};                             ///< in `ShaderPass::sourceImage`
    uint32_t rotation = 0;                          ///< of the source, clockwise, in degrees
    PassList<TextureSize> sizes{};                  ///< where images end for the shader; 0: with their planes
    std::span<const ConstantRegister> constants{};  ///< of the pixel shader
    /// Vertex constants, for shaders that expect others than the rectangles' corners and `step`; else empty.
    std::span<const ConstantRegister> corners{};
    /// Vertex constant 4, whose meaning depends on the shader. For passes with `ShaderPass::pixels`,
    /// `RunPass` adds the distance {x, y} from one pixel to the next in the source: {a, b} becomes {a, b, x,
    /// y}, and without a `step`, the constant is {x, y}.
    std::optional<std::array<float, 4>> step{};
};

/// Writes the pass's commands. A failure, as on GPUs without the shader, is logged with `place`.
Status RunPass(GpuDevice& device, const ShaderPass& pass, const PassWork& work,
               const std::source_location& place = std::source_location::current());

}  // namespace mmd
