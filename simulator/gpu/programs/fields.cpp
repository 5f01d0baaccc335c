/*
 * Turns fields into full pictures, for compute kernels and for pixel shaders. Three classes bind
 * their images in the constructor; their call operator is const and handles one span: it works out
 * the range of bytes, collects pointers to the surrounding lines in a `MissingLine` and hands it
 * to `Fill`, which the classes share. `Fill` weighs, byte by byte, what `Spread` interpolates
 * against the neighbouring fields, while lines that the present field has are copied. The method
 * is a template parameter, so the tables at the end pair a program with a method and a way to bind
 * images. Methods with a motion map update it in the same pass.
 */
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/joined_fields.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Deinterlacing: the missing lines of a field are interpolated from the field itself, or taken from its
// neighbours in time, depending on motion.

namespace sim {
namespace fields {
namespace {

// The order counts: `NeedsMotion` takes whatever comes after `Previous` to have a next field and
// motion maps. `Edges` differs from `Motion` by the diagonals in `Spread`; `MapOnly` updates the
// map and writes no picture.
enum class Method : uint8_t { Mean, Previous, Motion, Edges, MapOnly };
constexpr bool NeedsPrevious(Method method) { return method != Method::Mean; }
constexpr bool NeedsMotion(Method method) { return method > Method::Previous; }

/// The bytes around a missing line.
struct MissingLine {
    const uint8_t* above = nullptr;  // neighbouring lines in the present field
    const uint8_t* below = nullptr;
    const uint8_t* previous = nullptr;  // this line in the neighbouring fields
    const uint8_t* next = nullptr;
    const uint8_t* previousAbove = nullptr;  // lines of the previous field above and below it
    const uint8_t* previousBelow = nullptr;
    const uint8_t* map = nullptr;                // motion map: the line's change up to the previous field
    std::array<const uint8_t*, 2> mapsBeside{};  // changes of the lines above and below up to now
    // May be the same line as `map`, since `Fill` reads a byte of the map before it writes that
    // byte.
    uint8_t* newMap = nullptr;
    // Indexed by the same x as the inputs. If the target starts elsewhere, the caller shifts this
    // pointer, even to before the start of the line.
    uint8_t* line = nullptr;
    // In bytes. It limits how far `Spread` looks sideways, not how much is filled.
    uint32_t width = 0;
};

/// In an odd field, the line above missing line `y` has number `y` - 1.
int64_t LineAbove(int64_t y, bool isOdd) { return isOdd ? y - 1 : y; }

/// `next` is empty for methods without a next field.
MissingLine FindMissing(const ByteRows& present, const ByteRows& previous, const ByteRows& next, int64_t y,
                        bool isOdd) {
    const int64_t above = LineAbove(y, isOdd);
    // The neighbouring fields have the other parity, so the missing line itself is their line `y`.
    // At the edges, numbers just outside the picture go to `ByteRows` as they are.
    return {.above = present[above],
            .below = present[above + 1],
            .previous = previous[y],
            .next = next.Height() != 0 ? next[y] : nullptr,
            .previousAbove = previous[y - 1],
            .previousBelow = previous[y + 1],
            .width = present.Width()};
}

/// Interpolates from the present field only. If pixels are much more similar along one diagonal, there is an
/// edge in that direction.
template <Method kMethod>
int Spread(const MissingLine& m, uint32_t x) {
    constexpr int kAround = 2;
    int way = 0;
    // The differences reach from x - 3 to x + 3, so the three bytes at either end get the plain
    // vertical mean.
    if (kMethod == Method::Edges && x > kAround && x + kAround + 1 < m.width) {
        // Compares five bytes above, shifted by `side`, with five below, shifted the other way; 0
        // is straight down.
        const auto difference = [&](int side) {
            int sum = 0;
            for (int i = int(x) - kAround; i <= int(x) + kAround; ++i)
                sum += std::abs(m.above[i + side] - m.below[i - side]);
            return sum;
        };
        const int left = difference(-1), right = difference(1);
        // The better diagonal must be less than half as different as both the vertical and the
        // other diagonal. With left 20, right 90 and vertical 60, 40 < 60 picks left; with right
        // 30, 40 < 30 fails and the mean stays vertical. A tie never passes.
        if (2 * std::min(left, right) < std::min(difference(0), std::max(left, right)))
            way = left < right ? -1 : 1;
    }
    return Mean(m.above[int(x) + way], m.below[int(x) - way]);
}

/// Fills a missing line, from `first` to before `last`.
template <Method kMethod>
void Fill(const MissingLine& m, uint32_t first, uint32_t last) {
    for (uint32_t x = first; x < last; ++x) {
        if constexpr (kMethod == Method::Mean) {
            m.line[x] = uint8_t(Spread<kMethod>(m, x));
        } else if constexpr (kMethod == Method::Previous) {
            // Filter the previous field to the resolution of the interpolated lines before comparing, so that
            // static detail isn't mistaken for motion.
            constexpr int kMoving = 16;
            // The lines y - 1, y and y + 1 of the previous field count 1, 2, 1. `moving` goes from
            // 0 for no difference to 16 for a difference of 16 or more.
            const int spread = Spread<kMethod>(m, x), before = m.previous[x],
                      coarse = (m.previousAbove[x] + 2 * before + m.previousBelow[x]) / 4,
                      moving = std::min(std::abs(spread - coarse), kMoving);
            // At 0 the previous byte stays as it is, at 16 the interpolated one. With 100 before,
            // a coarse value of 100 and a spread of 108, `moving` is 8 and the result (800 + 864 +
            // 8) / 16 = 104.
            m.line[x] = uint8_t((before * (kMoving - moving) + spread * moving + kMoving / 2) / kMoving);
        } else {
            const int previous = m.previous[x], next = m.next[x];
            // Must be read before the next line writes `newMap`: for whole frames both are the
            // same memory.
            const uint8_t change = m.map[x];
            m.newMap[x] = KeepChange(previous, next, change);
            // Has to stop here, as `line` is null for this method.
            if (kMethod == Method::MapOnly) continue;
            // `KeepChange` got the map's byte as stored; the join gets what `ReadChange` makes of
            // it, and the sum of the changes above and below.
            m.line[x] = JoinFields(Spread<kMethod>(m, x), previous, next, ReadChange(change),
                                   ReadChange(m.mapsBeside[0][x]) + ReadChange(m.mapsBeside[1][x]));
        }
    }
}

/// The kernels. Each work item does an element of a line; with edge detection, four bytes.
template <Method kMethod>
class DeinterlaceByKernel {
public:
    // The kernels name the same things differently, so the names depend on the method. Images that
    // a method doesn't use stay unbound.
    explicit DeinterlaceByKernel(const Arguments& a) {
        const bool isBob = kMethod == Method::Mean;
        present_ = ByteRows(a[isBob ? "inputYUV" : "inputCurr"]);
        if (NeedsPrevious(kMethod)) previous_ = ByteRows(a["inputPrev"]);
        if (NeedsMotion(kMethod)) {
            next_ = ByteRows(a["inputNext"]);
            // The lines beside a missing one have the other parity, so their changes are in
            // another map than its own.
            mapBeside_ = ByteRows(a["inputPrevMM"]);
            map_ = ByteRows(a["inputCurrMM"]);
            newMap_ = ByteRows(a["inputCurrNewMM"]);
        }
        if (kMethod != Method::MapOnly) {
            const bool isMa1 = kMethod == Method::Previous;
            frame_ = ByteRows(a[isBob ? "outputYUV" : "output"]);
            to_ = {a[isMa1 ? "dst_posX" : "dstX"], a[isMa1 ? "dst_posY" : "dstY"]};
        }
        const std::array<int32_t, 4> rect = a["rect"];
        // Negative values become 0 before the conversion, which would turn them into huge unsigned
        // ones.
        left_ = uint32_t(std::max(rect[0], 0));
        top_ = uint32_t(std::max(rect[1], 0));
        // Kept in bytes. Kernels with motion maps give it so; for the others, 100 elements of two
        // bytes make 200.
        width_ = uint32_t(std::max(rect[2], 0)) * (NeedsMotion(kMethod) ? 1 : present_.ElementBytes());
        // The rectangle counts lines of the frame, and a row of work items makes two of them.
        lines_ = uint32_t(std::max(rect[3], 0)) / 2;
        isOdd_ = uint32_t(a["isOddField"]) != 0;
        // Rows of the image from one line of a field to its next. `LineOf` divides by it, so it
        // must not be 0.
        step_ = a["nextLine"];
        isInterleaved_ = uint32_t(a["interleavedFields"]) != 0;
    }

    void operator()(const Span& span) const {
        if (span.y >= lines_) return;
        const uint32_t bytes = kMethod == Method::Edges ? 4 : present_.ElementBytes();
        const uint32_t first = left_ + bytes * span.x;
        // The end is cut to the rectangle and to the image: with 4 bytes per item, items 64 to 95
        // cover bytes 256 to 383, or up to 359 in an image 360 wide.
        const uint32_t last = std::min({first + bytes * span.count, left_ + width_, present_.Width()});
        if (first >= last) return;
        const int64_t y = top_ + span.y, above = LineAbove(y, isOdd_);
        // `FindMissing` won't do here, since fields may be interleaved in a frame; `LineOf` takes
        // care of that and of the edges.
        MissingLine missing{.above = LineOf(present_, above, isOdd_),
                            .below = LineOf(present_, above + 1, isOdd_),
                            .width = present_.Width()};
        if (NeedsPrevious(kMethod)) {
            missing.previous = LineOf(previous_, y, !isOdd_);
            missing.previousAbove = LineOf(previous_, y - 1, !isOdd_);
            missing.previousBelow = LineOf(previous_, y + 1, !isOdd_);
        }
        if (NeedsMotion(kMethod)) {
            // Where the new map has no such line, the picture isn't written either.
            if (!newMap_.Has(y)) return;
            missing.next = LineOf(next_, y, !isOdd_);
            missing.map = map_[y];
            missing.mapsBeside = {mapBeside_[above], mapBeside_[above + 1]};
            missing.newMap = newMap_[y];
        }
        if (kMethod == Method::MapOnly) return Fill<kMethod>(missing, first, last);

        const int64_t line = 2 * (int64_t(to_[1]) + span.y);
        const int64_t shift = int64_t(to_[0]) - left_;
        if (!frame_.Has(line + 1) || last + shift > frame_.Width()) return;
        // Shifted so that source byte `left_` lands at the target's x. An even field lacks the
        // second line of the pair, an odd one the first; the copy below fills the other.
        missing.line = frame_[line + (isOdd_ ? 0 : 1)] + shift;
        Fill<kMethod>(missing, first, last);
        std::memcpy(frame_[line + (isOdd_ ? 1 : 0)] + shift + first, LineOf(present_, y, isOdd_) + first,
                    last - first);
    }

private:
    /// The line, or the nearest one that exists. If a field is stored in a frame, the image covers the whole
    /// frame.
    const uint8_t* LineOf(const ByteRows& field, int64_t line, bool isOdd) const {
        const int64_t last = std::max(field.Height() / step_, 1u) - 1;
        return field[std::clamp<int64_t>(line, 0, last) * step_ + (isInterleaved_ && isOdd ? 1 : 0)];
    }

    ByteRows present_, previous_, next_, map_, mapBeside_, newMap_, frame_;
    std::array<float, 2> to_{};
    uint32_t left_ = 0, top_ = 0, width_ = 0, lines_ = 0, step_ = 1;
    bool isOdd_ = false, isInterleaved_ = false;
};

/// The shaders; a texel is four bytes of a line. Textures: motion maps, the present field, the previous and
/// the next one.
template <Method kMethod>
class DeinterlaceByDrawing {
public:
    explicit DeinterlaceByDrawing(const DrawArguments& a) {
        if constexpr (kMethod == Method::Previous) {
            previous_ = ByteRows(a.Sampled(0));
            named_ = a.Sampled(1);
        } else if constexpr (kMethod == Method::MapOnly) {
            // This shader has no present field: `named_` is the previous one and also serves as
            // `present_`, which then gives the width and lines that `Fill` doesn't read.
            map_ = ByteRows(a.Sampled(0));
            named_ = a.Sampled(1);
            previous_ = ByteRows(*named_);
            next_ = ByteRows(a.Sampled(2));
            newMap_ = ByteRows(a.Target(0));
        } else {
            map_ = ByteRows(a.Sampled(0));
            mapBeside_ = ByteRows(a.Sampled(1));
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
        place_ = a.PlaceOf(0);
        // Here the parity is the sign of an input's fourth component; programs for whole frames
        // read it from a constant.
        isOdd_ = a.Input(0).origin[3] < 0;
    }

    void operator()(const Span& span) const {
        constexpr uint32_t kBytes = 4;
        const auto [first, last, y] = FindBytes(place_, *named_, span, present_.Width());
        if (first >= last) return;
        MissingLine missing = FindMissing(present_, previous_, next_, y, isOdd_);
        if (NeedsMotion(kMethod)) {
            missing.map = map_[y];
            missing.newMap = newMap_[y];
        }
        if (kMethod == Method::MapOnly) return Fill<kMethod>(missing, first, last);
        const int64_t above = LineAbove(y, isOdd_);
        if (NeedsMotion(kMethod)) missing.mapsBeside = {mapBeside_[above], mapBeside_[above + 1]};
        // From source bytes to target bytes: texel 10 drawn from byte 72 gives 40 - 72 = -32, so
        // byte 72 is written to byte 40.
        const int64_t shift = int64_t{kBytes} * span.x - first;
        missing.line = missing_[span.y] + shift;
        Fill<kMethod>(missing, first, last);
        std::memcpy(own_[span.y] + shift + first, present_[y] + first, last - first);
    }

private:
    ByteRows present_, previous_, next_, map_, mapBeside_, newMap_, missing_, own_;
    // The texture that positions refer to; optional because the constructor's body sets it.
    std::optional<Texture> named_;
    PicturePlace place_;
    bool isOdd_ = false;
};

/// The same for targets that are a whole frame. The motion map has the lines of a frame, too; each field
/// changes those that it lacks.
template <Method kMethod, uint32_t kParityRegister>
class DeinterlaceToFrame {
public:
    explicit DeinterlaceToFrame(const DrawArguments& a) {
        constexpr bool kWritesFrame = kMethod != Method::MapOnly;
        if (kMethod == Method::Previous) {
            previous_ = ByteRows(a.Sampled(0));
            named_ = a.Sampled(1);
        } else {
            // Texture 0 isn't read with motion, as the old map is in the target. Without a frame
            // to write, the textures and the map move down by one, and the previous field is again
            // also the present one.
            named_ = a.Sampled(1);
            previous_ = ByteRows(a.Sampled(kWritesFrame ? 2 : 1));
            next_ = ByteRows(a.Sampled(kWritesFrame ? 3 : 2));
            map_ = ByteRows(a.Target(kWritesFrame ? 1 : 0));
        }
        if (kWritesFrame) frame_ = ByteRows(a.Target(0));
        present_ = ByteRows(*named_);
        place_ = a.PlaceOf(0);
        isOdd_ = a.Constant(kParityRegister)[1] != 0;
    }

    void operator()(const Span& span) const {
        constexpr uint32_t kBytes = 4;
        const auto [first, last, y] = FindBytes(place_, *named_, span, present_.Width());
        if (first >= last) return;
        const int64_t shift = int64_t{kBytes} * span.x - first;
        // An even field owns the even lines, an odd one the odd lines. These are copied, and their
        // part of the map stays as it is.
        if (span.y % 2 == (isOdd_ ? 1 : 0)) {
            if (kMethod != Method::MapOnly)
                std::memcpy(frame_[span.y] + shift + first, present_[y] + first, last - first);
            return;
        }
        MissingLine missing = FindMissing(present_, previous_, next_, y, isOdd_);
        if (NeedsMotion(kMethod)) {
            missing.map = missing.newMap = map_[span.y];
            missing.mapsBeside = {map_[int64_t{span.y} - 1], map_[int64_t{span.y} + 1]};
        }
        if (kMethod != Method::MapOnly) missing.line = frame_[span.y] + shift;
        Fill<kMethod>(missing, first, last);
    }

private:
    ByteRows present_, previous_, next_, map_, frame_;
    std::optional<Texture> named_;
    PicturePlace place_;
    bool isOdd_ = false;
};

// Chroma shares the code for `Motion`, which treats bytes one by one and so needn't know about
// components.
constexpr ComputeProgram kDeinterlacingKernels[] = {
    {KernelName::DeintBob, RunKernel<DeinterlaceByKernel<Method::Mean>>},
    {KernelName::DeintMotionChroma, RunKernel<DeinterlaceByKernel<Method::Motion>>},
    {KernelName::UpdateMotionMap, RunKernel<DeinterlaceByKernel<Method::MapOnly>>},
    {KernelName::DeintEdges, RunKernel<DeinterlaceByKernel<Method::Edges>>},
    {KernelName::DeintPrevious, RunKernel<DeinterlaceByKernel<Method::Previous>>},
    {KernelName::DeintMotion, RunKernel<DeinterlaceByKernel<Method::Motion>>},
};

// The number is the constant register whose second component tells the parity; it must match the
// shader.
constexpr DrawnProgram kDeinterlacingDraws[] = {
    {Shader::DeintMotion, RunPixels<DeinterlaceByDrawing<Method::Motion>>},
    {Shader::DeintMotionToFrame, RunPixels<DeinterlaceToFrame<Method::Motion, 4>>},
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
