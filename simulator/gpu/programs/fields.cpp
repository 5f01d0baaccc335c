#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/crossed_lines.h"
#include "simulator/gpu/programs/followed_pixels.h"
#include "simulator/gpu/programs/joined_fields.h"
#include "simulator/gpu/programs/moved_parts.h"
#include "simulator/gpu/programs/moving_parts.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/same_moment.h"
#include "simulator/gpu/shading/draw.h"

// Frames from fields: the lines that a field lacks come from its own or from its neighbours in time.

namespace sim {
namespace fields {
namespace {

/// `Edges` is `LumaMotion` for work items of four bytes.
enum class Method : uint8_t { Mean, Previous, Motion, LumaMotion, Edges, MapOnly };
constexpr bool NeedsPrevious(Method method) { return method != Method::Mean; }
constexpr bool NeedsMotion(Method method) { return method > Method::Previous; }
constexpr bool JoinsByMotion(Method method) { return NeedsMotion(method) && method != Method::MapOnly; }
constexpr bool JoinsLuma(Method method) { return JoinsByMotion(method) && method != Method::Motion; }

/// What lies around one missing line, as bytes.
struct MissingLine {
    const uint8_t* above = nullptr;  // of the present field
    const uint8_t* below = nullptr;
    const uint8_t* farAbove = nullptr;
    const uint8_t* farBelow = nullptr;
    const uint8_t* previous = nullptr;  // the same line in the neighbouring fields
    const uint8_t* next = nullptr;
    NeighbourLine nearPrevious{};
    JoinedFields::Around aroundPrevious{}, aroundNext{};
    FieldPartners::Partner partner = FieldPartners::Partner::None;
    Neighbours neighbours = Neighbours::OnBothSides;
    std::array<const uint8_t*, 2> maps{};  // of the motion in the two fields before
    uint8_t* newMap = nullptr;
    uint8_t* line = nullptr;
    uint32_t width = 0;
};

/// The one above line `y` of the present field if that is odd, else the one below. Some have no next field.
MissingLine FindMissing(const ByteRows& present, const ByteRows& previous, const ByteRows& next, int64_t y,
                        bool isOdd) {
    const int64_t above = isOdd ? y - 1 : y;
    return {.above = present[above],
            .below = present[above + 1],
            .farAbove = present[above - 1],
            .farBelow = present[above + 2],
            .previous = previous[y],
            .next = next.Height() != 0 ? next[y] : nullptr,
            .nearPrevious = {previous[y], previous[y - 1], previous[y + 1]},
            .aroundPrevious = JoinedFields::FindAround(y, [&](int64_t line) { return previous[line]; }),
            .aroundNext = next.Height() != 0
                              ? JoinedFields::FindAround(y, [&](int64_t line) { return next[line]; })
                              : JoinedFields::Around{},
            .width = present.Width()};
}

uint8_t Mean(int a, int b) { return uint8_t((a + b + 1) / 2); }

constexpr int kStrength = 8;
/// How far the neighbouring fields differ.
int Motion(const MissingLine& m, size_t x) { return kStrength * std::abs(m.previous[x] - m.next[x]); }

std::optional<PartnersLine> FindPartnersLine(const MissingLine& m, uint32_t first, uint32_t last) {
    const auto near = [](const JoinedFields::Around& around) {
        PartnersLine::Near lines;
        std::copy_n(around.begin() + JoinedFields::kAroundDown - int(lines.size()) / 2, lines.size(),
                    lines.begin());
        return lines;
    };
    return PartnersLine::Find(m.partner, near(m.aroundPrevious), near(m.aroundNext),
                              {m.farAbove, m.above, m.below, m.farBelow}, first, last, m.width);
}

template <Method kMethod>
void Fill(const MissingLine& m, uint32_t first, uint32_t last) {
    constexpr int kMoving = MovingParts::kAll;
    std::optional<MovingParts> parts;
    std::optional<MovedParts> moved;
    std::optional<FollowedPixels> followed;
    if constexpr (kMethod == Method::Previous) {
        moved.emplace(m.nearPrevious, m.above, m.below, first, last, m.width);
        followed.emplace(m.nearPrevious, m.above, m.below, first, last, m.width);
    }
    std::optional<PartnersLine> partner;
    if constexpr (JoinsByMotion(kMethod)) partner = FindPartnersLine(m, first, last);
    if (partner && partner->IsWhole()) {
        for (uint32_t x = first; x < last; ++x) {
            m.newMap[x] = uint8_t(std::min(Motion(m, x), 255));
            m.line[x] = partner->Join(x - first, 0);
        }
        return;
    }
    if constexpr (kMethod == Method::Motion)
        parts.emplace(m.nearPrevious, first, last, m.width, [&](size_t x) {
            return std::max<int>({Motion(m, x), m.maps[0][x], m.maps[1][x]});
        });
    std::optional<JoinedFields> joined;
    if constexpr (JoinsLuma(kMethod)) {
        const CrossedLines spread({m.farAbove, m.above, m.below, m.farBelow}, first, last, m.width);
        joined.emplace(
            JoinedFields::Lines{m.aroundPrevious, m.aroundNext, m.above, m.below}, first, last, m.width,
            [&](size_t x) { return spread[uint32_t(x) - first]; },
            [&](size_t x) { return std::max(m.maps[0][x], m.maps[1][x]) / kStrength; }, m.neighbours);
    }
    for (uint32_t x = first; x < last; ++x) {
        if constexpr (kMethod == Method::Mean) {
            m.line[x] = Mean(m.above[x], m.below[x]);
        } else if constexpr (kMethod == Method::Previous) {
            const int moving = (*moved)[x - first];
            const int near = m.above[x] + m.below[x], far = m.farAbove[x] + m.farBelow[x];
            const int spread = std::clamp((9 * near - far + 8) >> 4, 0, 255);
            m.line[x] = followed->Join(
                x - first,
                uint8_t((m.previous[x] * (kMoving - moving) + spread * moving + kMoving / 2) / kMoving));
        } else if constexpr (kMethod == Method::MapOnly) {
            m.newMap[x] = uint8_t(std::min(Motion(m, x), 255));
        } else {
            m.newMap[x] = uint8_t(std::min(Motion(m, x), 255));
            if constexpr (JoinsLuma(kMethod)) {
                m.line[x] = (*joined)[x - first];
            } else {
                const int moving = (*parts)[x - first];
                const int still = MeanOfFields(m.previous[x], m.next[x], m.above[x], m.below[x]);
                const int spread = Mean(m.above[x], m.below[x]);
                m.line[x] = uint8_t((still * (kMoving - moving) + spread * moving + kMoving / 2) / kMoving);
            }
            if (partner) m.line[x] = partner->Join(x - first, m.line[x]);
        }
    }
}

/// A work item is an element of a line of the field; where edges are followed, a word.
template <Method kMethod>
class DeinterlaceByKernel {
public:
    explicit DeinterlaceByKernel(const Arguments& a) {
        const bool isBob = kMethod == Method::Mean;
        present_ = ByteRows(a[isBob ? "inputYUV" : "inputCurr"]);
        if (NeedsPrevious(kMethod)) previous_ = ByteRows(a["inputPrev"]);
        if (NeedsMotion(kMethod)) {
            next_ = ByteRows(a["inputNext"]);
            maps_ = {ByteRows(a["inputPrevMM"]), ByteRows(a["inputCurrMM"])};
            newMap_ = ByteRows(a["inputCurrNewMM"]);
        }
        if (kMethod != Method::MapOnly) {
            const bool isMa1 = kMethod == Method::Previous;
            frame_ = ByteRows(a[isBob ? "outputYUV" : "output"]);
            to_ = {a[isMa1 ? "dst_posX" : "dstX"], a[isMa1 ? "dst_posY" : "dstY"]};
        }
        const std::array<int32_t, 4> rect = a["rect"];
        left_ = uint32_t(std::max(rect[0], 0));
        top_ = uint32_t(std::max(rect[1], 0));
        width_ = uint32_t(std::max(rect[2], 0)) * (NeedsMotion(kMethod) ? 1 : present_.ElementBytes());
        lines_ = uint32_t(std::max(rect[3], 0)) / 2;
        isOdd_ = uint32_t(a["isOddField"]) != 0;
        step_ = a["nextLine"];
        isInterleaved_ = uint32_t(a["interleavedFields"]) != 0;
        if (!JoinsByMotion(kMethod) || step_ == 0) return;
        const auto lineOf = [this](const ByteRows& field, bool isOdd) {
            return [this, &field, isOdd](int64_t line) { return LineOf(field, line, isOdd); };
        };
        partners_ =
            FieldPartners(lineOf(present_, isOdd_), lineOf(previous_, !isOdd_), lineOf(next_, !isOdd_),
                          std::min({present_.Height(), previous_.Height(), next_.Height()}) / step_,
                          std::min({present_.Width(), previous_.Width(), next_.Width()}), isOdd_);
    }

    void operator()(const Span& span) const {
        if (span.y >= lines_) return;
        const uint32_t bytes = kMethod == Method::Edges ? 4 : present_.ElementBytes();
        const uint32_t first = left_ + bytes * span.x;
        const uint32_t last = std::min({first + bytes * span.count, left_ + width_, present_.Width()});
        if (first >= last) return;
        const int64_t y = top_ + span.y;
        // An odd field has the line below the missing one.
        const int64_t above = isOdd_ ? y - 1 : y;
        const auto lineAt = [&](int64_t line) {
            return LineOf(present_, std::clamp<int64_t>(line, 0, LinesOf(present_) - 1), isOdd_);
        };
        MissingLine missing{.above = lineAt(above),
                            .below = lineAt(above + 1),
                            .farAbove = lineAt(above - 1),
                            .farBelow = lineAt(above + 2),
                            .width = present_.Width()};
        if (NeedsPrevious(kMethod)) {
            missing.previous = LineOf(previous_, y, !isOdd_);
            missing.nearPrevious = {missing.previous, LineOf(previous_, std::max<int64_t>(y - 1, 0), !isOdd_),
                                    LineOf(previous_, std::min(y + 1, LinesOf(previous_) - 1), !isOdd_)};
        }
        if (NeedsMotion(kMethod)) {
            if (!newMap_.Has(y)) return;
            missing.next = LineOf(next_, y, !isOdd_);
            const auto around = [&](const ByteRows& field) {
                return JoinedFields::FindAround(y, [&](int64_t line) {
                    return LineOf(field, std::clamp<int64_t>(line, 0, LinesOf(field) - 1), !isOdd_);
                });
            };
            missing.aroundPrevious = around(previous_);
            missing.aroundNext = around(next_);
            missing.maps = {maps_[0][y], maps_[1][y]};
            missing.newMap = newMap_[y];
            missing.partner = partners_.At(y);
            missing.neighbours = partners_.Place();
        }
        if (kMethod == Method::MapOnly) return Fill<kMethod>(missing, first, last);

        const int64_t line = 2 * (int64_t(to_[1]) + span.y);
        const int64_t shift = int64_t(to_[0]) - left_;
        if (!frame_.Has(line + 1) || last + shift > frame_.Width()) return;
        missing.line = frame_[line + (isOdd_ ? 0 : 1)] + shift;
        Fill<kMethod>(missing, first, last);
        std::memcpy(frame_[line + (isOdd_ ? 1 : 0)] + shift + first, LineOf(present_, y, isOdd_) + first,
                    last - first);
    }

private:
    int64_t LinesOf(const ByteRows& field) const { return std::max(field.Height() / step_, 1u); }
    /// Images of fields that lie in frames cover the frame.
    const uint8_t* LineOf(const ByteRows& field, int64_t line, bool isOdd) const {
        return field[line * step_ + (isInterleaved_ && isOdd ? 1 : 0)];
    }

    ByteRows present_, previous_, next_, newMap_, frame_;
    std::array<ByteRows, 2> maps_{};
    FieldPartners partners_;
    std::array<float, 2> to_{};
    uint32_t left_ = 0, top_ = 0, width_ = 0, lines_ = 0, step_ = 1;
    bool isOdd_ = false, isInterleaved_ = false;
};

/// A texel is a word of a line. Images: maps of motion, the present field, the one before and the next one.
template <Method kMethod>
class DeinterlaceByDrawing {
public:
    explicit DeinterlaceByDrawing(const DrawArguments& a) {
        constexpr bool kHasMaps = JoinsByMotion(kMethod);
        if constexpr (kMethod == Method::Previous) {
            previous_ = ByteRows(a.Sampled(0));
            named_ = a.Sampled(1);
        } else if constexpr (kMethod == Method::MapOnly) {
            named_ = a.Sampled(1);
            previous_ = ByteRows(*named_);
            next_ = ByteRows(a.Sampled(2));
            newMap_ = ByteRows(a.Target(0));
        } else {
            maps_ = {ByteRows(a.Sampled(0)), ByteRows(a.Sampled(1))};
            named_ = a.Sampled(2);
            previous_ = ByteRows(a.Sampled(3));
            next_ = ByteRows(a.Sampled(4));
            newMap_ = ByteRows(a.Target(2));
        }
        present_ = ByteRows(*named_);
        if (kMethod != Method::MapOnly) {
            missing_ = ByteRows(a.Target(0));
            own_ = ByteRows(a.Target(1));
        }
        static_assert(kHasMaps || kMethod == Method::Previous || kMethod == Method::MapOnly);
        place_ = a.PlaceOf(0);
        isOdd_ = a.Input(0).origin[3] < 0;
        if (kHasMaps) partners_ = FieldPartners(present_, previous_, next_, isOdd_);
    }

    void operator()(const Span& span) const {
        constexpr uint32_t kBytes = 4;
        const auto [first, last, y] = FindBytes(place_, *named_, span, present_.Width());
        if (first >= last) return;
        MissingLine missing = FindMissing(present_, previous_, next_, y, isOdd_);
        if (NeedsMotion(kMethod)) missing.newMap = newMap_[y];
        if (kMethod == Method::MapOnly) return Fill<kMethod>(missing, first, last);
        if (NeedsMotion(kMethod)) {
            missing.maps = {maps_[0][y], maps_[1][y]};
            missing.partner = partners_.At(y);
            missing.neighbours = partners_.Place();
        }
        const int64_t shift = int64_t{kBytes} * span.x - first;
        missing.line = missing_[span.y] + shift;
        Fill<kMethod>(missing, first, last);
        std::memcpy(own_[span.y] + shift + first, present_[y] + first, last - first);
    }

private:
    ByteRows present_, previous_, next_, newMap_, missing_, own_;
    std::array<ByteRows, 2> maps_{};
    FieldPartners partners_;
    std::optional<Texture> named_;
    PicturePlace place_;
    bool isOdd_ = false;
};

/// The same into a whole frame, one line of it at a time. The map has the lines of a frame, too: each field
/// keeps its motion on its own lines.
template <Method kMethod, uint32_t kParityRegister>
class DeinterlaceToFrame {
public:
    explicit DeinterlaceToFrame(const DrawArguments& a) {
        constexpr bool kWritesFrame = kMethod != Method::MapOnly;
        if (kMethod == Method::Previous) {
            previous_ = ByteRows(a.Sampled(0));
            named_ = a.Sampled(1);
        } else {
            map_ = ByteRows(a.Sampled(0));
            named_ = a.Sampled(1);
            previous_ = ByteRows(a.Sampled(kWritesFrame ? 2 : 1));
            next_ = ByteRows(a.Sampled(kWritesFrame ? 3 : 2));
            newMap_ = ByteRows(a.Target(kWritesFrame ? 1 : 0));
        }
        if (kWritesFrame) frame_ = ByteRows(a.Target(0));
        present_ = ByteRows(*named_);
        place_ = a.PlaceOf(0);
        isOdd_ = a.Constant(kParityRegister)[1] != 0;
        if (JoinsByMotion(kMethod)) partners_ = FieldPartners(present_, previous_, next_, isOdd_);
    }

    void operator()(const Span& span) const {
        constexpr uint32_t kBytes = 4;
        const auto [first, last, y] = FindBytes(place_, *named_, span, present_.Width());
        if (first >= last) return;
        const bool isOwn = span.y % 2 == (isOdd_ ? 1 : 0);
        const int64_t shift = int64_t{kBytes} * span.x - first;
        MissingLine missing = FindMissing(present_, previous_, next_, y, isOdd_);
        std::array<uint8_t, kBytes * kSpan> unused;
        if (NeedsMotion(kMethod)) {
            if (isOwn) {
                missing.newMap = newMap_[span.y];
                Fill<Method::MapOnly>(missing, first, last);
            } else {
                std::memcpy(newMap_[span.y] + first, map_[span.y] + first, last - first);
                missing.newMap = unused.data() - first;
                missing.maps = {map_[2 * y], map_[2 * y + 1]};
                missing.partner = partners_.At(y);
                missing.neighbours = partners_.Place();
            }
        }
        if (kMethod == Method::MapOnly) return;
        if (isOwn) {
            std::memcpy(frame_[span.y] + shift + first, present_[y] + first, last - first);
        } else {
            missing.line = frame_[span.y] + shift;
            Fill<kMethod>(missing, first, last);
        }
    }

private:
    ByteRows present_, previous_, next_, map_, newMap_, frame_;
    FieldPartners partners_;
    std::optional<Texture> named_;
    PicturePlace place_;
    bool isOdd_ = false;
};

constexpr ComputeProgram kDeinterlacingKernels[] = {
    {KernelName::DeintBob, RunKernel<DeinterlaceByKernel<Method::Mean>>},
    {KernelName::DeintMotionChroma, RunKernel<DeinterlaceByKernel<Method::Motion>>},
    {KernelName::UpdateMotionMap, RunKernel<DeinterlaceByKernel<Method::MapOnly>>},
    {KernelName::DeintEdges, RunKernel<DeinterlaceByKernel<Method::Edges>>},
    {KernelName::DeintPrevious, RunKernel<DeinterlaceByKernel<Method::Previous>>},
    {KernelName::DeintMotion, RunKernel<DeinterlaceByKernel<Method::LumaMotion>>},
};

constexpr DrawnProgram kDeinterlacingDraws[] = {
    {Shader::DeintMotion, RunPixels<DeinterlaceByDrawing<Method::LumaMotion>>},
    {Shader::DeintMotionToFrame, RunPixels<DeinterlaceToFrame<Method::LumaMotion, 4>>},
    {Shader::DeintMotionChroma, RunPixels<DeinterlaceByDrawing<Method::Motion>>},
    {Shader::DeintMotionChromaToFrame, RunPixels<DeinterlaceToFrame<Method::Motion, 4>>},
    {Shader::DeintEdges, RunPixels<DeinterlaceByDrawing<Method::Edges>>},
    {Shader::DeintEdgesToFrame, RunPixels<DeinterlaceToFrame<Method::Edges, 5>>},
    {Shader::DeintPrevious, RunPixels<DeinterlaceByDrawing<Method::Previous>>},
    {Shader::DeintPreviousToFrame, RunPixels<DeinterlaceToFrame<Method::Previous, 0>>},
    {Shader::UpdateMotionMap, RunPixels<DeinterlaceByDrawing<Method::MapOnly>>},
    {Shader::UpdateFrameMotionMap, RunPixels<DeinterlaceToFrame<Method::MapOnly, 4>>},
};

}  // namespace
}  // namespace fields

const std::span<const ComputeProgram> kFieldKernels = fields::kDeinterlacingKernels;
const std::span<const DrawnProgram> kFieldPrograms = fields::kDeinterlacingDraws;

}  // namespace sim
