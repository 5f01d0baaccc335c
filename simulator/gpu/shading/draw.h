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

/// Four numbers that change evenly over a rectangle: what a pixel program gets from the vertex program.
struct Interpolant {
    std::array<float, 4> origin{};  // at the target's first pixel
    std::array<float, 4> right{};   // from one pixel to the next
    std::array<float, 4> down{};
};

/// One rectangle of a draw, cut to its targets.
struct Draw {
    const Work& work;
    const Bindings& bindings;
    uint32_t program = 0;   // its number
    uint32_t samplers = 0;  // that stand in registers; images behind the last one use that
    std::array<Interpolant, 4> inputs{};
    std::vector<Image> targets{};
    uint32_t left = 0;
    uint32_t top = 0;
    uint32_t width = 0;
    uint32_t height = 0;
};

/// A place in a picture for each pixel: one half of an input.
struct PicturePlace {
    std::array<float, 2> origin{};
    std::array<float, 2> right{};
    std::array<float, 2> down{};

    /// Coordinates of the picture `named`, whose texels the library counts. A pixel stands for the middle of
    /// what it covers when the sampler filters; else for the texel that it begins with.
    void Find(const Span& span, const Texture& named, Coordinates& at) const {
        FindPart(span, named, 0, right, at);
    }
    /// The same for one of the neighbouring pixels that an element of the target holds. `next` leads from one
    /// to the next.
    void FindPart(const Span& span, const Texture& named, uint32_t part, const std::array<float, 2>& next,
                  Coordinates& at) const;
};

/// A plane of chroma that is read at the coordinates of luma.
class ChromaPlane {
public:
    ChromaPlane(const Texture& luma, const Texture& chroma);
    void Sample(const Coordinates& at, uint32_t count, Texels& texels) const;

private:
    const Texture chroma_;
    const std::array<float, 2> scale_;
    const float shift_;
};

/// Copies of pictures that a draw reads and changes. Each thread keeps their memory for its next draws: asking
/// for it anew takes longer than many a draw.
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

class DrawArguments : public ShaderArguments {
public:
    explicit DrawArguments(const Draw& draw) : ShaderArguments(draw.bindings, draw.samplers), draw_(draw) {}

    uint32_t Program() const { return draw_.program; }
    /// A program may read what it draws to: it then sees the picture before the draw.
    Texture Sampled(uint32_t unit) const;
    Texture Target(uint32_t index) const;
    const Interpolant& Input(uint32_t index) const { return draw_.inputs[index]; }
    /// The layers of a picture: two in each input.
    PicturePlace PlaceOf(uint32_t layer) const;

private:
    const Draw& draw_;
    mutable PictureCopies copies_;
};

/// The function of a pixel program: a class that is made from `DrawArguments` and called for spans.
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

/// Draws with the programs that the registers name: each three vertices are corners of an upright rectangle,
/// the top left, the top right and the bottom right one.
void RunDraw(const Work& work, const RegisterFile& registers, std::span<const uint32_t> vertices);

}  // namespace sim
