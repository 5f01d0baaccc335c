/*
 * Builds frames from interlaced fields on the CPU, one functor or function for each shader in the
 * table at the end. The functors read their bindings and record when constructed, then are called
 * with spans of work items. SpreadField writes a whole interpolated frame to two buffers. JoinLuma
 * writes only the missing lines, so the frame must already hold the field's own lines, and it
 * leaves a map of motion with one byte for four pixels. JoinChroma reads a map of that layout, so
 * luma has to be joined before it. CountChanges does a whole dispatch at once and adds to a
 * histogram.
 */
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "programs/shaders/field_records.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/joined_fields.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/shader_arguments.h"

// Deinterlacing from five fields. Each work item does four bytes of a field's line; all buffers have the
// pitch of the frame.

namespace sim {
namespace five_fields {
namespace {

namespace records = programs::records;

/// The bytes of a line that a span covers.
struct Part {
    // Cuts the span at the end of the line: with x = 2, count = 3 and a width of 18, it covers
    // bytes 8 to 17 instead of 8 to 19.
    Part(const Span& span, const ByteRows& field)
        : first(4 * span.x), last(std::min(first + 4 * span.count, field.Width())) {}
    // A span that begins at or beyond the width has `first >= last`, which would make the length
    // for memcpy wrap around.
    bool IsEmpty(const Span& span, const ByteRows& field) const {
        return first >= last || !field.Has(span.y);
    }

    // Has to be declared in this order, as `last` is initialized from `first`.
    uint32_t first, last;
};

/// Interpolates a field to a frame: its own lines, and averages for the missing ones.
class SpreadField {
public:
    explicit SpreadField(const ShaderArguments& a) : SpreadField(a, a.Record<records::SpreadField>()) {}

    void operator()(const Span& span) const {
        const Part part(span, field_);
        if (part.IsEmpty(span, field_) || !frame_.Has(2 * int64_t{span.y} + 1)) return;
        const uint8_t *const line = field_[span.y], *const other =
                                                        field_[int64_t{span.y} + (isOdd_ ? -1 : 1)];
        for (const ByteRows* const target : {&frame_, &copy_}) {
            uint8_t* const own = (*target)[2 * int64_t{span.y} + (isOdd_ ? 1 : 0)];
            uint8_t* const missing = (*target)[2 * int64_t{span.y} + (isOdd_ ? 0 : 1)];
            std::memcpy(own + part.first, line + part.first, part.last - part.first);
            for (uint32_t x = part.first; x < part.last; ++x) missing[x] = uint8_t(Mean(line[x], other[x]));
        }
    }

private:
    SpreadField(const ShaderArguments& a, const records::SpreadField& told)
        : field_(a.Loaded(0)),
          frame_(a.Memory(12), 4 * told.pitch),
          copy_(a.Memory(13), 4 * told.pitch),
          isOdd_(told.isOdd != 0) {}

    const ByteRows field_, frame_, copy_;
    const bool isOdd_;
};

/// Interpolates luma's missing lines, within the range of the fields before and after unless there is motion.
class JoinLuma {
public:
    explicit JoinLuma(const ShaderArguments& a) : JoinLuma(a, a.Record<records::JoinFieldLuma>()) {}

    void operator()(const Span& span) const {
        // The names follow the order of the bindings 0 to 4, not that of time.
        const auto& [present, previous, beforeLast, next, afterNext] = fields_;
        const Part part(span, present);
        const int64_t y = span.y, other = isOdd_ ? y - 1 : y + 1;
        if (part.IsEmpty(span, present) || !frame_.Has(2 * y + 1) || !motion_.Has(y)) return;
        // At the start and end of a video, a field is passed twice.
        const ByteRows &earlier = beforeLast[0] != previous[0] ? beforeLast : present,
                       &later = afterNext[0] != next[0] ? afterNext : present;
        // Only this line of the frame is written, at the place where the spread picture has its
        // plain interpolation.
        uint8_t* const missing = frame_[2 * y + (isOdd_ ? 0 : 1)];
        const uint8_t* const spread = spread_[2 * y + (isOdd_ ? 0 : 1)];
        for (uint32_t x = part.first; x < part.last; ++x) {
            // By how much the two present lines around the missing one stand out from the fields
            // two before and two after. With 100 here, 90 earlier and 94 later, a line adds 8.
            // Where a field is passed twice, the present one takes its place and pulls the sum
            // towards zero.
            int beside = 0;
            for (const int64_t line : {y, other})
                beside += present[line][x] - Mean(earlier[line][x], later[line][x]);
            const int before = previous[y][x], after = next[y][x];
            // Without history `last_` isn't read at all, so it may hold anything then.
            const int change = hasHistory_ ? ReadChange(last_[y][x]) : 0;
            missing[x] = JoinFields(spread[x], before, after, change, beside);
            // Goes to the buffer `next_`, not to the field `next`, and is written without history,
            // too, so that a later run can have some.
            next_[y][x] = KeepChange(before, after, 0);
            // Four pixels share a byte that keeps their largest difference: 3, 9, 2 and 5 leave 9.
            // The first of them drops the old value, which works because a part begins at a
            // multiple of four.
            uint8_t& shared = motion_[y][x / 4];
            shared =
                uint8_t(std::max(x % 4 == 0 ? 0 : int{shared}, std::abs(missing[x] - Mean(before, after))));
        }
    }

private:
    // Bit 0 of the mode means an odd field and bit 3 that there is no history, so 9 is both. The
    // pitch of motion is a quarter of the others', as is its width.
    JoinLuma(const ShaderArguments& a, const records::JoinFieldLuma& told)
        : fields_{ByteRows(a.Loaded(0)), ByteRows(a.Loaded(1)), ByteRows(a.Loaded(2)), ByteRows(a.Loaded(3)),
                  ByteRows(a.Loaded(4))},
          frame_(a.Memory(12), 4 * told.pitch),
          spread_(a.Memory(13), 4 * told.pitch),
          motion_(a.Memory(14), told.pitch),
          last_(a.Memory(15), 4 * told.pitch),
          next_(a.Memory(16), 4 * told.pitch),
          isOdd_((told.mode & 1) != 0),
          hasHistory_((told.mode & 8) == 0) {}

    const std::array<ByteRows, 5> fields_;
    const ByteRows frame_, spread_, motion_, last_, next_;
    const bool isOdd_, hasHistory_;
};

/// The same for chroma, with the motion of the two luma lines that a chroma line belongs to.
class JoinChroma {
public:
    explicit JoinChroma(const ShaderArguments& a) : JoinChroma(a, a.Record<records::JoinFieldChroma>()) {}

    // Unlike luma, this copies the field's own lines as well and takes the plain mean of the lines
    // around instead of a spread picture.
    void operator()(const Span& span) const {
        const Part part(span, present_);
        const int64_t y = span.y;
        if (part.IsEmpty(span, present_) || !frame_.Has(2 * y + 1)) return;
        const uint8_t *const line = present_[y], *const other = present_[isOdd_ ? y - 1 : y + 1];
        std::memcpy(frame_[2 * y + (isOdd_ ? 1 : 0)] + part.first, line + part.first, part.last - part.first);
        uint8_t* const missing = frame_[2 * y + (isOdd_ ? 0 : 1)];
        for (uint32_t x = part.first; x < part.last; ++x) {
            const int motion = std::max(motion_[2 * y][x / 4], motion_[2 * y + 1][x / 4]);
            missing[x] = JoinFields(Mean(line[x], other[x]), previous_[y][x], next_[y][x], 0, motion / 4);
        }
    }

private:
    JoinChroma(const ShaderArguments& a, const records::JoinFieldChroma& told)
        : present_(a.Loaded(0)),
          previous_(a.Loaded(1)),
          next_(a.Loaded(2)),
          frame_(a.Memory(12), 4 * told.pitch),
          motion_(a.Memory(13), told.lumaPitch),
          isOdd_(told.isOdd != 0) {}

    const ByteRows present_, previous_, next_, frame_, motion_;
    const bool isOdd_;
};

/// Histogram of differences to the field after the next one, in steps of 8.
void CountChanges(const Dispatch& dispatch) {
    // Counts are added to what the buffer holds, so whoever starts a new histogram has to clear it
    // before. It needs room for 32 counts, 128 bytes.
    const ShaderArguments a(dispatch.bindings);
    const ByteRows present(a.Loaded(0)), later(a.Loaded(1));
    const Buffer counts = a.Memory(12);
    std::array<uint32_t, 32> sums;
    if (!a.AreValid() || counts.memory.size() < sizeof(sums)) return;
    std::memcpy(sums.data(), counts.memory.data(), sizeof(sums));
    // Only what both fields cover is compared. A difference of 17 goes to count 2, and the
    // largest, 255, to count 31, the last one.
    for (uint32_t y = 0; y < std::min(present.Height(), later.Height()); ++y)
        for (uint32_t x = 0; x < std::min(present.Width(), later.Width()); ++x)
            ++sums[uint32_t(std::abs(present[y][x] - later[y][x])) / 8];
    std::memcpy(counts.memory.data(), sums.data(), sizeof(sums));
}

// Large and normal variants share a functor, since the span tells it what to cover.
constexpr ComputeProgram kPrograms[] = {
    {Shader::SpreadField, RunShader<SpreadField>},    {Shader::SpreadLargeField, RunShader<SpreadField>},
    {Shader::JoinFieldLuma, RunShader<JoinLuma>},     {Shader::JoinLargeFieldLuma, RunShader<JoinLuma>},
    {Shader::JoinFieldChroma, RunShader<JoinChroma>}, {Shader::CountFieldChanges, CountChanges},
};

}  // namespace
}  // namespace five_fields

const std::span<const ComputeProgram> kFiveFieldShaders = five_fields::kPrograms;

}  // namespace sim
