/*
 * Fills, copies and combines surfaces, mostly with one object for each draw. The object takes its
 * textures and constants from the arguments when it is built, and is then called for one span of a
 * row at a time. The calls are const and keep their pixels in local buffers, so the object carries
 * nothing from one span to the next. CopyElements follows the same pattern for dispatches, whereas
 * Yuy2ToNv12 goes over the bytes of whole lines itself.
 */
#include <algorithm>
#include <array>

#include "programs/code_words.h"
#include "programs/shaders/color_records.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/plane_shader.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Programs that fill, copy and weave whole surfaces.

namespace sim {
namespace {

class Fill {
public:
    explicit Fill(const DrawArguments& a) : target_(a.Target(0)), color_(FilledWith(a.Constant(0))) {}

    void operator()(const Span& span) const { target_.Store(span, color_); }

private:
    const Texture target_;
    // Filled once with the constant, so that each span can be stored without more work.
    const Texels color_;
};

class Copy {
public:
    explicit Copy(const DrawArguments& a)
        : source_(a.Sampled(0)), target_(a.Target(0)), place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels texels;
        place_.Find(span, source_, at);
        source_.Sample(at, span.count, texels);
        target_.Store(span, texels);
    }

private:
    const Texture source_, target_;
    const PicturePlace place_;
};

/// Weaves two fields into a frame. The first one has the even lines.
class Weave {
public:
    explicit Weave(const DrawArguments& a)
        : fields_{a.Sampled(0), a.Sampled(1)}, target_(a.Target(0)), place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        // A span lies in a single row, so one field serves all of it.
        const Texture& field = fields_[span.y % 2];
        Coordinates at;
        Texels texels;
        place_.Find(span, field, at);
        field.Sample(at, span.count, texels);
        target_.Store(span, texels);
    }

private:
    const std::array<Texture, 2> fields_;
    const Texture target_;
    const PicturePlace place_;
};

/// Copies the lines of a field, and interpolates the missing ones. Constant 4 is the offset to the field's
/// line on the other side of a missing one.
class Bob {
public:
    explicit Bob(const DrawArguments& a)
        : field_(a.Sampled(0)),
          missing_(a.Target(0)),
          own_(a.Target(1)),
          place_(a.PlaceOf(0)),
          next_(place_) {
        const auto& step = a.Input(0).origin;
        // Only the origin differs from `place_`, so both places advance alike along a span.
        next_.origin[0] += step[2];
        next_.origin[1] += step[3];
    }

    void operator()(const Span& span) const {
        Coordinates at;
        Texels line, other;
        place_.Find(span, field_, at);
        field_.Sample(at, span.count, line);
        own_.Store(span, line);
        next_.Find(span, field_, at);
        field_.Sample(at, span.count, other);
        // `line` is already stored, so `other` can take the mean in place: 100 and 60 give 80.
        for (const auto lane : kLanes)
            for (uint32_t i = 0; i < span.count; ++i)
                (other.*lane)[i] = ((other.*lane)[i] + (line.*lane)[i]) / 2;
        missing_.Store(span, other);
    }

private:
    const Texture field_, missing_, own_;
    const PicturePlace place_;
    // Must be declared after `place_`, because it starts as a copy of it and members are
    // initialized in the order of declaration.
    PicturePlace next_;
};

/// Mixes the new picture into the stored one, and shows the result.
class BlendHistory {
public:
    explicit BlendHistory(const DrawArguments& a)
        : history_(a.Sampled(0)),
          current_(a.Sampled(1)),
          targets_{a.Target(0), a.Target(1)},
          weight_(a.Constant(0)[0]),
          place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels result, old;
        place_.Find(span, current_, at);
        current_.Sample(at, span.count, result);
        // Uses the coordinates found for the current picture, so the two pictures have to line up.
        history_.Sample(at, span.count, old);
        // `weight_` is the share of the new picture: with 0.25, a new value of 80 and an old one
        // of 40 give 20 + 30 = 50.
        for (const auto lane : kLanes)
            for (uint32_t i = 0; i < span.count; ++i)
                (result.*lane)[i] = (result.*lane)[i] * weight_ + (old.*lane)[i] * (1 - weight_);
        for (const Texture& target : targets_) target.Store(span, result);
    }

private:
    const Texture history_, current_;
    const std::array<Texture, 2> targets_;
    const float weight_;
    const PicturePlace place_;
};

/// Adds up the counts of 4 x 4 blocks, with four counts in each element, in eight pictures at once.
class SumBlocks {
public:
    explicit SumBlocks(const DrawArguments& a) : place_(a.PlaceOf(0)) {
        for (uint32_t i = 0; i < kPictures; ++i) {
            sources_.push_back(a.Sampled(i));
            targets_.push_back(a.Target(i));
        }
    }

    void operator()(const Span& span) const {
        // The element is found with the first picture and used for all eight, so they need the
        // same layout.
        const Span first = FindElement(place_, sources_[0], span);
        for (uint32_t i = 0; i < kPictures; ++i) {
            // Has to start at zero, as Sum only adds to it.
            Texels sums{};
            for (uint32_t lane = 0; lane < 4; ++lane) Sum(sources_[i], first, lane, sums.*kLanes[lane]);
            targets_[i].Store(span, sums);
        }
    }

private:
    static constexpr uint32_t kPictures = 8, kBlock = 4;

    /// `span` is the first block's first count.
    static void Sum(const Texture& source, const Span& span, uint32_t lane, Lane& sum) {
        for (uint32_t i = 0; i < kBlock * kBlock; ++i) {
            Coordinates at;
            Texels texels;
            for (uint32_t k = 0; k < span.count; ++k) {
                // A block takes four texels across, one for each lane, in a single row, so an
                // element covers 16 x 4 texels. Element 1, block 6 and lane 2 read x = (4 + 2) * 4
                // + 2 = 26 and y = 1, counted from `span`.
                at.x[k] = float(span.x + (k * kBlock + i % kBlock) * 4 + lane);
                at.y[k] = float(span.y + i / kBlock);
            }
            source.SampleTexels(at, span.count, texels);
            for (uint32_t k = 0; k < span.count; ++k)  // the last blocks may be incomplete
                if (at.x[k] < float(source.Width()) && at.y[k] < float(source.Height()))
                    sum[k] += texels.x[k];
        }
    }

    const PicturePlace place_;
    std::vector<Texture> sources_, targets_;
};

/// Copies elements to the same position. Elements of the target may contain several of the source's.
template <uint32_t kRows>
class CopyElements {
public:
    explicit CopyElements(const ShaderArguments& a) : source_(a.Sampled(0)), target_(a.Written(0)) {}

    void operator()(const Span& span) const {
        // `span.y` counts groups of kRows rows: with two, row 3 of the dispatch copies rows 6 and
        // 7.
        for (uint32_t row = 0; row < kRows; ++row) Copy({span.x, kRows * span.y + row, span.count});
    }

private:
    static uint32_t CountLanes(const Texture& texture) {
        // A component that the format lacks has 0 bits.
        const auto& bits = texture.GetImage().format.bits;
        return uint32_t(std::ranges::count_if(bits, [](uint8_t count) { return count != 0; }));
    }
    void Copy(const Span& span) const {
        // With two rows at a time, an odd height leaves one row past the end.
        if (span.y >= target_.Height()) return;
        const uint32_t lanes = std::max(CountLanes(source_), 1u);
        // Number of source elements in one of the target: 4 if single components go into four. It
        // is at least 1, even if the target has fewer components than the source.
        const uint32_t held = std::max(CountLanes(target_) / lanes, 1u);
        Coordinates at;
        Texels texels, all;
        at.y.fill(float(span.y) + 0.5f);
        for (uint32_t k = 0; k < held; ++k) {
            // Aims at the centre of a texel. If four are held, target element 5 takes source
            // elements 20 to 23, and for `k` = 2 the position is 22.5.
            for (uint32_t i = 0; i < span.count; ++i) at.x[i] = float(held * (span.x + i) + k) + 0.5f;
            source_.SampleTexels(at, span.count, texels);
            for (uint32_t lane = 0; lane < lanes; ++lane)
                all.*kLanes[k * lanes + lane] = texels.*kLanes[lane];
        }
        target_.Store(span, all);
    }

    const Texture source_, target_;
};

/// Two lines share the mean of their chroma.
void Yuy2ToNv12(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::Yuy2ToNv12>();
    // The record counts the target's pitch and the start of chroma in units of 4 bytes, and the
    // source's pitch in units of 16.
    const uint32_t pitch = 4 * told.pitch;
    const ByteRows source = a.Plane(0, 16 * told.sourcePitch), target = a.Plane(1, pitch);
    if (!a.AreValid() || pitch == 0) return;
    // Turns the offset of chroma into a line of the target, which needs the check for a pitch of 0
    // above. The width is limited to the pitch, so that a line doesn't run into the next one.
    const uint32_t firstOfChroma = 4 * told.chromaStart / pitch, width = std::min(told.width, pitch);
    // Works on pairs of lines, so an odd last line isn't converted. Each pair has two lines of
    // luma and one of chroma to itself.
    ForEachBand(told.height / 2, 2 * width, [&](uint32_t first, uint32_t last) {
        for (uint32_t y = first; y < last; ++y) {
            // YUY2 has luma in the even bytes and the two chroma components by turns in the odd
            // ones. NV12 keeps chroma in that same order, so the odd bytes need no sorting.
            const std::array lines{source[2 * y], source[2 * y + 1]};
            for (size_t i = 0; i < lines.size(); ++i)
                for (uint32_t x = 0; x < width; ++x) target[2 * y + i][x] = lines[i][2 * x];
            // The added 1 rounds halves up: 100 and 103 give 102.
            uint8_t* const chroma = target[firstOfChroma + y];
            for (uint32_t x = 0; x < width; ++x)
                chroma[x] = uint8_t((lines[0][2 * x + 1] + lines[1][2 * x + 1] + 1) / 2);
        }
    });
}

// Three shaders share one instance, because CopyElements takes the number of components from the
// formats of its textures.
constexpr ComputeProgram kSurfaceDispatches[] = {
    {Shader::CopyElements, RunShader<CopyElements<1>>},
    {Shader::CopySingles, RunShader<CopyElements<1>>},
    {Shader::CopyPairs, RunShader<CopyElements<1>>},
    {Shader::CopyLuma, RunShader<CopyElements<2>>},
    {Shader::Yuy2ToNv12, Yuy2ToNv12},
};

constexpr DrawnProgram kSurfaceDraws[] = {
    {Shader::Bob, RunPixels<Bob>},
    {Shader::BlendHistory, RunPixels<BlendHistory>},
    {Shader::SumBlockCounts, RunPixels<SumBlocks>},
    {Shader::Copy, RunPixels<Copy>},
    {Shader::Weave, RunPixels<Weave>},
    {Shader::Fill, RunPixels<Fill>},
};

}  // namespace

const std::span<const ComputeProgram> kSurfaceShaders = kSurfaceDispatches;
const std::span<const DrawnProgram> kSurfacePrograms = kSurfaceDraws;

}  // namespace sim
