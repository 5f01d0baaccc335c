#include <algorithm>
#include <array>
#include <string_view>

#include "programs/code_words.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Stereoscopic output: combines the views for both eyes in one picture.

namespace sim {
namespace {

/// Coordinates of the second view: those of the first one with an offset.
class SecondView {
public:
    explicit SecondView(const DrawArguments& a) : offset_(a.Input(0).origin) {}

    void Move(Coordinates& at, uint32_t count) const {
        for (uint32_t i = 0; i < count; ++i) {
            at.x[i] += offset_[2];
            at.y[i] += offset_[3];
        }
    }

private:
    const std::array<float, 4> offset_;
};

/// For red-cyan glasses: red from the left view, green and blue from the right one.
void MixAnaglyph(const Texels& left, uint32_t count, Texels& right) {
    std::copy_n(left.z.begin(), count, right.z.begin());
}

class DrawnAnaglyph {
public:
    explicit DrawnAnaglyph(const DrawArguments& a)
        : left_(a.Sampled(0)),
          right_(a.Sampled(1)),
          target_(a.Target(0)),
          place_(a.PlaceOf(0)),
          rightPlace_(a) {}

    void operator()(const Span& span) const {
        Coordinates at;
        Texels left, right;
        place_.Find(span, left_, at);
        left_.Sample(at, span.count, left);
        rightPlace_.Move(at, span.count);
        right_.Sample(at, span.count, right);
        MixAnaglyph(left, span.count, right);
        target_.Store(span, right);
    }

private:
    const Texture left_, right_, target_;
    const PicturePlace place_;
    const SecondView rightPlace_;
};

/// Interleaves the pixels of two views. Positions within a pair of rows and columns are from 0 to 1: pixels
/// below both lower limits, or above both upper ones, show the second view.
class DrawnInterleaving {
public:
    explicit DrawnInterleaving(const DrawArguments& a)
        : first_(a.Sampled(0)),
          second_(a.Sampled(1)),
          target_(a.Target(0)),
          limits_(a.Constant(0)),
          place_(a.PlaceOf(0)),
          secondPlace_(a) {}

    void operator()(const Span& span) const {
        const auto& [highRow, highColumn, lowRow, lowColumn] = limits_;
        Coordinates at;
        Texels second, shown;
        place_.Find(span, first_, at);
        first_.Sample(at, span.count, shown);
        secondPlace_.Move(at, span.count);
        second_.Sample(at, span.count, second);
        const float row = PartOfPair(span.y);
        for (uint32_t i = 0; i < span.count; ++i) {
            const float column = PartOfPair(span.x + i);
            if (!(row < lowRow && column < lowColumn) && !(row > highRow && column > highColumn)) continue;
            for (const auto lane : kLanes) (shown.*lane)[i] = (second.*lane)[i];
        }
        target_.Store(span, shown);
    }

private:
    static float PartOfPair(uint32_t place) { return (float(place % 2) + 0.5f) / 2; }

    const Texture first_, second_, target_;
    const std::array<float, 4> limits_;
    const PicturePlace place_;
    const SecondView secondPlace_;
};

/// Two views and their target, pixel by pixel.
class Views {
public:
    Views(const Arguments& a, std::string_view first, std::string_view second)
        : first_(Texture(a[first]).AsFractions()),
          second_(Texture(a[second]).AsFractions()),
          target_(Texture(a["output"]).AsFractions()),
          firstStart_{a["src1_posX"], a["src1_posY"]},
          secondStart_{a["src2_posX"], a["src2_posY"]},
          start_{a["dst_posX"], a["dst_posY"]} {}

    void Read(const Span& span, Texels& first, Texels& second) const {
        first_.Load(span.MovedBy(uint32_t(firstStart_[0]), uint32_t(firstStart_[1])), first);
        second_.Load(span.MovedBy(uint32_t(secondStart_[0]), uint32_t(secondStart_[1])), second);
    }
    Span TargetOf(const Span& span) const { return span.MovedBy(uint32_t(start_[0]), uint32_t(start_[1])); }
    const Texture& Target() const { return target_; }

private:
    using Start = std::array<int32_t, 2>;

    const Texture first_, second_, target_;
    const Start firstStart_, secondStart_, start_;
};

class ComputedAnaglyph {
public:
    explicit ComputedAnaglyph(const Arguments& a) : views_(a, "input_left", "input_right") {}

    void operator()(const Span& span) const {
        Texels left, right;
        views_.Read(span, left, right);
        MixAnaglyph(left, span.count, right);
        views_.Target().Store(views_.TargetOf(span), right);
    }

private:
    const Views views_;
};

/// The same as a kernel. Each pair of `x` and `y` are remainders (modulo 2) of column and row that show the
/// first view. In the second pair, 2 stands for any remainder; in the first pair, for none.
class ComputedInterleaving {
public:
    explicit ComputedInterleaving(const Arguments& a)
        : views_(a, "input_view1", "input_view2"), x_{a["x0"], a["x1"]}, y_{a["y0"], a["y1"]} {}

    void operator()(const Span& span) const {
        Texels first, shown;
        views_.Read(span, first, shown);
        const Span at = views_.TargetOf(span);
        for (uint32_t i = 0; i < span.count; ++i) {
            const uint32_t column = (at.x + i) % 2, row = at.y % 2;
            const bool isFirst = (x_[0] == column && y_[0] == row) ||
                                 ((x_[1] == 2 || x_[1] == column) && (y_[1] == 2 || y_[1] == row));
            if (!isFirst) continue;
            for (const auto lane : kLanes) (shown.*lane)[i] = (first.*lane)[i];
        }
        views_.Target().Store(at, shown);
    }

private:
    const Views views_;
    const std::array<uint32_t, 2> x_, y_;
};

constexpr DrawnProgram kDrawnStereo[] = {
    {Shader::InterleaveViews, RunPixels<DrawnInterleaving>},
    {Shader::MakeAnaglyph, RunPixels<DrawnAnaglyph>},
};
constexpr ComputeProgram kComputedStereo[] = {
    {KernelName::InterleaveViews, RunKernel<ComputedInterleaving>},
    {KernelName::Anaglyph, RunKernel<ComputedAnaglyph>},
};

}  // namespace

const std::span<const DrawnProgram> kStereoPrograms = kDrawnStereo;
const std::span<const ComputeProgram> kStereoKernels = kComputedStereo;

}  // namespace sim
