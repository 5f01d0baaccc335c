/*
 * Copies a rectangle of an image to another place, and scales it if needed. The constructor turns
 * the arguments into a start, a step per pixel and bounds in source texels; the call operator then
 * samples a row and stores it. Source and target may each be a whole frame or one field, and a
 * field that is doubled in height to a frame is deinterlaced by interpolation.
 */
#include <algorithm>
#include <cmath>

#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/program_lists.h"

namespace sim {
namespace {

/// The lines of an image that a program uses: all, or those of one field.
struct Lines {
    int32_t frameType = 0;

    uint32_t At(uint32_t line) const { return frameType == 0 ? line : 2 * line + uint32_t(frameType == 2); }
};

class CopyBlit {
public:
    explicit CopyBlit(const Arguments& a)
        : source_(a.Sampled("input")),
          target_(a["output"]),
          sourceLines_{a["src_frame_type"]},
          targetLines_{a["dst_frame_type"]},
          left_(a["dst_posX"]),
          top_(a["dst_posY"]) {
        const int32_t width = a["src_width"], height = a["src_height"];
        startX_ = float(a["posxscaler"]) * float(source_.Width());
        startY_ = float(a["posyscaler"]) * float(source_.Height());
        stepX_ = float(a["xscaler"]) * float(width);
        stepY_ = float(a["yscaler"]) * float(height);
        firstX_ = MiddleOfTexelAt(startX_);
        firstY_ = MiddleOfTexelAt(startY_);
        // Counting at least one texel keeps the end from falling below the start, which
        // `std::clamp` requires.
        endX_ = firstX_ + float(std::max(width, 1) - 1);
        endY_ = firstY_ + float(std::max(height, 1) - 1);
        const auto isNear = [](float step, float wanted) { return std::abs(step - wanted) < 0.001f; };
        makesFrame_ = sourceLines_.frameType != 0 && targetLines_.frameType == 0 && isNear(stepX_, 1) &&
                      isNear(stepY_, 0.5f);
        // Centres each pixel on the texels it covers: from 0.5 with step 2, the first sample is at
        // 1, between two texels. This must follow the bounds, which need the start before it
        // moves.
        startX_ += (stepX_ - 1) / 2;
        startY_ += !makesFrame_ ? (stepY_ - 1) / 2 : sourceLines_.frameType == 2 ? -0.5f : 0;
    }

    void operator()(const Span& span) const {
        const float y = std::clamp(startY_ + stepY_ * float(span.y), firstY_, endY_);
        Texels texels;
        if (makesFrame_) {
            // Deinterlace: keep the field's own lines, and interpolate the missing ones.
            Texels next;
            ReadLine(span, y - 0.25f, texels);
            ReadLine(span, y + 0.25f, next);
            for (const auto lane : kLanes)
                for (uint32_t i = 0; i < span.count; ++i)
                    (texels.*lane)[i] = ((texels.*lane)[i] + (next.*lane)[i]) / 2;
        } else {
            ReadLine(span, y, texels);
        }
        target_.Store({uint32_t(left_) + span.x, targetLines_.At(uint32_t(top_) + span.y), span.count},
                      texels);
    }

private:
    void ReadLine(const Span& span, float y, Texels& texels) const {
        if (sourceLines_.frameType != 0) y = float(sourceLines_.At(uint32_t(std::max(y, 0.0f)))) + 0.5f;
        Coordinates at;
        for (uint32_t i = 0; i < span.count; ++i) {
            at.x[i] = std::clamp(startX_ + stepX_ * float(span.x + i), firstX_, endX_);
            at.y[i] = y;
        }
        source_.SampleTexels(at, span.count, texels);
    }
    /// The centre of the texel at `start`; source rectangles of chroma may begin within a texel.
    static float MiddleOfTexelAt(float start) {
        // Absorbs float errors of the multiplication: 2.499 still gives 2.5 instead of 1.5.
        constexpr float kRounding = 0.01f;
        return std::floor(start - 0.5f + kRounding) + 0.5f;
    }

    const Texture source_, target_;
    const Lines sourceLines_, targetLines_;
    const int32_t left_, top_;
    float startX_, startY_, stepX_, stepY_;
    // Centres of the first and last texel: pixels outside the source rectangle mustn't bleed in.
    float firstX_, firstY_, endX_, endY_;
    bool makesFrame_;  ///< of a field
};

constexpr ComputeProgram kBlits[] = {{KernelName::CopyRect, RunKernel<CopyBlit>}};

}  // namespace

const std::span<const ComputeProgram> kBlitKernels = kBlits;

}  // namespace sim
