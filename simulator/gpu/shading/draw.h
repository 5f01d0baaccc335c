#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/shading/bindings.h"
#include "simulator/gpu/shading/dispatch.h"
#include "simulator/gpu/shading/shader_arguments.h"
#include "simulator/gpu/shading/span.h"
#include "simulator/gpu/shading/texture.h"
#include "simulator/gpu/views/image.h"
#include "simulator/gpu/work.h"

namespace sim {

/// Four values that change linearly over a rectangle: an output of the vertex program, as the pixel program
/// gets it.
struct Interpolant {
    std::array<float, 4> origin{};  // value at the target's first pixel
    std::array<float, 4> right{};   // change from one pixel to the next
    std::array<float, 4> down{};
};

/// A rectangle that is drawn, clipped to its targets.
struct Draw {
    const Work& work;
    const Bindings& bindings;
    uint32_t program = 0;   // number of the pixel program
    uint32_t samplers = 0;  // number of samplers; images after the last one use the last one
    std::array<Interpolant, 4> inputs{};
    std::vector<Image> targets{};
    uint32_t left = 0;
    uint32_t top = 0;
    uint32_t width = 0;
    uint32_t height = 0;
};

/// Texture coordinates: half of an interpolant.
struct PicturePlace {
    std::array<float, 2> origin{};
    std::array<float, 2> right{};
    std::array<float, 2> down{};

    /// Calculates the coordinates in `named` for the pixels of a span. For filtered textures, they are those
    /// of the middle of the area that a pixel covers; else those of the texel at its start.
    void Find(const Span& span, const Texture& named, Coordinates& at) const {
        FindPart(span, named, 0, right, at);
    }
    /// The same if an element of the target contains several pixels: coordinates of pixel number `part`, at a
    /// distance of `next` from each other.
    void FindPart(const Span& span, const Texture& named, uint32_t part, const std::array<float, 2>& next,
                  Coordinates& at) const;
};

/// A chroma plane that is sampled at luma's coordinates.
class ChromaPlane {
public:
    ChromaPlane(const Texture& luma, const Texture& chroma);
    void Sample(const Coordinates& at, uint32_t count, Texels& texels) const;

private:
    const Texture chroma_;
    const std::array<float, 2> scale_;
    const float shift_;
};

/// Copies of textures that are also the draw's targets: the program reads what was there before the draw.
/// Each thread reuses the memory, as allocating it takes longer than many draws.
class PictureCopies {
public:
    PictureCopies() = default;
    PictureCopies(const PictureCopies&) = delete;
    PictureCopies& operator=(const PictureCopies&) = delete;
    ~PictureCopies();

    std::span<std::byte> Add(std::span<const std::byte> picture);

private:
    std::vector<std::vector<std::byte>> copies_;
};

/// What a pixel program reads and writes.
class DrawArguments : public ShaderArguments {
public:
    explicit DrawArguments(const Draw& draw) : ShaderArguments(draw.bindings, draw.samplers), draw_(draw) {}

    uint32_t Program() const { return draw_.program; }
    /// A texture. If it is also a target, the program sees its contents from before the draw.
    Texture Sampled(uint32_t unit) const;
    Texture Target(uint32_t index) const;
    const Interpolant& Input(uint32_t index) const { return draw_.inputs[index]; }
    /// The texture coordinates of layer number `layer`. Each interpolant contains those of two layers.
    PicturePlace PlaceOf(uint32_t layer) const;

private:
    const Draw& draw_;
    mutable PictureCopies copies_;
};

/// Runs a pixel program for all pixels of a draw: a class that is constructed from `DrawArguments`, and
/// called for spans of pixels.
template <typename Program>
void RunPixels(const Draw& draw) {
    const DrawArguments arguments(draw);
    const Program program(arguments);
    if (!arguments.AreValid()) return;
    ForEachBand(draw.height, draw.width, [&](uint32_t first, uint32_t last) {
        for (uint32_t y = first; y < last; ++y)
            for (uint32_t x = 0; x < draw.width; x += kSpan)
                program(Span{draw.left + x, draw.top + y, std::min(kSpan, draw.width - x)});
    });
}

/// Draws with the programs in the registers. Every three vertices are corners of an upright rectangle: top
/// left, top right and bottom right.
void RunDraw(const Work& work, const RegisterFile& registers, std::span<const uint32_t> vertices);

}  // namespace sim
