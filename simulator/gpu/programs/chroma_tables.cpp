/*
 * Samples chroma for a span of pixels, changes it by a table, by luma, or by both, and stores it
 * in the target. Two compile-time flags pick the steps, so the three programs in the list share
 * one class and none pays for a step that it lacks. The table comes first and the change of bright
 * pixels second, which thus judges greyness by the new chroma.
 */
#include <algorithm>
#include <cmath>

#include "programs/code_words.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Shaders that change chroma by a table, independently of luma. An element contains two pairs of U and V.

namespace sim {
namespace {

template <bool kUsesTable, bool kTouchesWhites>
class RemapChroma {
public:
    // Texture units follow from the flags: with both steps the table is unit 1 and luma unit 2,
    // but without a table luma is unit 1. A member that a variant doesn't use still gets some
    // unit, and is never sampled.
    explicit RemapChroma(const DrawArguments& a)
        : chroma_(a.Sampled(0)),
          table_(a.Sampled(kUsesTable ? 1 : 2)),
          luma_(a.Sampled(kUsesTable && !kTouchesWhites ? 0
                          : kUsesTable                  ? 2
                                                        : 1)),
          target_(a.Target(0)),
          place_(a.PlaceOf(0)) {
        if constexpr (kTouchesWhites) {
            const auto first = a.Constant(0);
            low_ = first[0];
            high_ = first[1];
            distance_ = first[2];
            blue_ = first[3];
            red_ = a.Constant(1)[0];
        }
    }

    void operator()(const Span& span) const {
        Coordinates at;
        Texels pairs;
        place_.Find(span, chroma_, at);
        chroma_.Sample(at, span.count, pairs);
        Texels whites;
        // Luma is sampled at chroma's coordinates. Its x goes with the first pair and its z with
        // the second.
        if constexpr (kTouchesWhites) luma_.Sample(at, span.count, whites);
        if constexpr (kUsesTable) {
            Look(pairs.x, pairs.y, span.count);
            Look(pairs.z, pairs.w, span.count);
        }
        if constexpr (kTouchesWhites) {
            Touch(whites.x, pairs.x, pairs.y, span.count);
            Touch(whites.z, pairs.z, pairs.w, span.count);
        }
        target_.Store(span, pairs);
    }

private:
    static constexpr float kMiddle = 128.0f / 255;

    /// Looks up the new chroma. The table has an entry for each V in a row, and a row for each U.
    void Look(Lane& u, Lane& v, uint32_t count) const {
        Coordinates at;
        Texels found;
        for (uint32_t i = 0; i < count; ++i) {
            // The code from 0 to 255 is the texel's index, and the added half hits the texel's
            // centre: 128 / 255 becomes 128.5.
            at.x[i] = std::round(v[i] * 255) + 0.5f;
            at.y[i] = std::round(u[i] * 255) + 0.5f;
        }
        table_.SampleTexels(at, count, found);
        u = found.x;
        v = found.y;
    }
    /// Makes bright pixels bluer; the brighter and the closer to grey, the more.
    void Touch(const Lane& luma, Lane& u, Lane& v, uint32_t count) const {
        constexpr float kMost = 0.05f;
        for (uint32_t i = 0; i < count; ++i) {
            // With low_ 0.6 and high_ 0.8, luma 0.7 gives 0.5. The two must differ, as must
            // distance_ from 0, since both divide.
            const float brightness = std::clamp((luma[i] - low_) / (high_ - low_), 0.0f, 1.0f);
            const float color = std::hypot(u[i] - kMiddle, v[i] - kMiddle);
            // Falls to 0 where the colour is distance_ away from grey. Half brightness at half
            // that distance gives 0.05 * 0.5 * 0.5 = 0.0125.
            const float part = kMost * brightness * std::max(0.0f, 1 - color / distance_);
            u[i] += blue_ * part;
            v[i] -= red_ * part;
        }
    }

    const Texture chroma_, table_, luma_, target_;
    const PicturePlace place_;
    float low_ = 0, high_ = 1, distance_ = 1, blue_ = 0, red_ = 0;
};

constexpr DrawnProgram kTables[] = {
    {Shader::RemapChroma, RunPixels<RemapChroma<true, false>>},
    {Shader::TouchWhites, RunPixels<RemapChroma<false, true>>},
    {Shader::RemapChromaAndWhites, RunPixels<RemapChroma<true, true>>},
};

}  // namespace

const std::span<const DrawnProgram> kChromaTablePrograms = kTables;

}  // namespace sim
