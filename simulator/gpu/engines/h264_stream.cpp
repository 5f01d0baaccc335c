/*
 * Encodes macroblocks without coefficients: each is skipped, predicted from the samples on its
 * left, made grey or stored as PCM. Both Write methods let FindRoom run WriteSlice again with
 * other tolerances until the output fits its limit. WriteSlice goes through the macroblocks in
 * raster order, chooses a kind for each by comparing samples, and passes it to an Entropy object
 * with the kinds of the left and upper neighbours, on which the codes depend. The decoded samples
 * go to `coded` before the next macroblock is chosen, because its prediction reads them.
 */
#include "simulator/gpu/engines/h264_stream.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "simulator/bitstream/nal_units.h"
#include "simulator/gpu/engines/cabac_encoder.h"

namespace sim {
namespace {

constexpr uint32_t kMacroblock = 16;

/// The samples of a macroblock in the order of PCM macroblocks: Y, Cb, Cr.
using Samples = std::array<uint8_t, 384>;
// The order matters: CodedAround counts every kind from Stored on as a coded neighbour, so Outside
// and Skipped must stay before it.
enum class Kind : uint8_t { Outside, Skipped, Stored, Continued, Flat };
struct Neighbours {
    Kind left, above;
};

/// Calls `take` with plane, column and row of each sample.
template <typename Take>
void ForSamples(uint32_t column, uint32_t row, const Take& take) {
    for (uint32_t y = 0; y < kMacroblock; ++y) {
        for (uint32_t x = 0; x < kMacroblock; ++x) take(0u, column * kMacroblock + x, row * kMacroblock + y);
    }
    for (uint32_t plane = 1; plane < 3; ++plane) {
        for (uint32_t y = 0; y < kMacroblock / 2; ++y) {
            for (uint32_t x = 0; x < kMacroblock / 2; ++x) {
                take(plane, column * kMacroblock / 2 + x, row * kMacroblock / 2 + y);
            }
        }
    }
}

// Cb and Cr alternate in one plane, so plane 2 at x = 3 in row 0 is at 2 * 3 + 2 - 1 = 7. Offsets
// beyond the memory read as 0.
uint8_t H264SampleAt(const PictureMemory& picture, uint32_t plane, uint32_t x, uint32_t y) {
    const std::span<std::byte> samples = plane == 0 ? picture.luma : picture.chroma;
    const size_t offset =
        plane == 0 ? y * picture.lumaPitch + x : y * picture.chromaPitch + 2 * x + plane - 1;
    return offset < samples.size() ? std::to_integer<uint8_t>(samples[offset]) : uint8_t{0};
}

// Samples beyond the picture repeat its last column and row. With a width of 20, the second
// macroblock reads column 19 for luma columns 20 to 31, and column 9 for chroma beyond that.
Samples LoadSamples(const PictureMemory& picture, uint32_t column, uint32_t row, uint32_t width,
                    uint32_t height) {
    Samples block;
    uint8_t* next = block.data();
    ForSamples(column, row, [&](uint32_t plane, uint32_t x, uint32_t y) {
        const uint32_t half = plane > 0;
        *next++ =
            H264SampleAt(picture, plane, std::min(x, (width >> half) - 1), std::min(y, (height >> half) - 1));
    });
    return block;
}

/// The same with chroma interpolated between two rows.
Samples LoadShifted(const PictureMemory& picture, uint32_t column, uint32_t row, uint32_t width,
                    uint32_t height, int32_t shift) {
    Samples block;
    uint8_t* next = block.data();
    // The mask keeps `part` positive for negative shifts: -2 gives 6, and (-2 - 6) / 8 = -1 whole
    // rows. The result mixes row y - 1 with weight 2 and row y with weight 6.
    const int32_t lastRow = static_cast<int32_t>(height / 2) - 1, part = shift & 7;
    ForSamples(column, row, [&](uint32_t plane, uint32_t x, uint32_t y) {
        if (plane == 0) {
            *next++ = H264SampleAt(picture, plane, std::min(x, width - 1), std::min(y, height - 1));
            return;
        }
        const auto at = [&](int32_t line) {
            const auto inside = static_cast<uint32_t>(std::clamp(line, 0, lastRow));
            return int32_t{H264SampleAt(picture, plane, std::min(x, width / 2 - 1), inside)};
        };
        const int32_t line = static_cast<int32_t>(y) + (shift - part) / 8;
        *next++ = static_cast<uint8_t>(((8 - part) * at(line) + part * at(line + 1) + 4) / 8);
    });
    return block;
}

/// Continues the samples on the left of the macroblock.
Samples ContinueSamples(const PictureMemory& picture, uint32_t column, uint32_t row) {
    // The column must not be 0. The caller passes the decoded picture and not the input, since a
    // decoder predicts from what it has decoded itself.
    Samples block;
    uint8_t* next = block.data();
    ForSamples(column, row, [&](uint32_t plane, uint32_t, uint32_t y) {
        *next++ = H264SampleAt(picture, plane, column * (plane == 0 ? kMacroblock : kMacroblock / 2) - 1, y);
    });
    return block;
}

void StoreSamples(const Samples& block, const PictureMemory& picture, uint32_t column, uint32_t row) {
    const uint8_t* next = block.data();
    ForSamples(column, row, [&](uint32_t plane, uint32_t x, uint32_t y) {
        const std::span<std::byte> samples = plane == 0 ? picture.luma : picture.chroma;
        const size_t offset =
            plane == 0 ? y * picture.lumaPitch + x : y * picture.chromaPitch + 2 * x + plane - 1;
        if (offset < samples.size()) samples[offset] = std::byte{*next};
        ++next;
    });
}

/// Most emulation prevention bytes that these samples may need: one after every two zeros.
size_t EscapesOf(const Samples& block) {
    return static_cast<size_t>(std::ranges::count(block, uint8_t{0})) / 2;
}

bool AreAlike(const Samples& one, const Samples& other, int mayDiffer) {
    // The limit holds for each sample, not for their sum.
    const auto isNear = [mayDiffer](int a, int b) { return std::abs(a - b) <= mayDiffer; };
    return one == other || (mayDiffer > 0 && std::ranges::equal(one, other, isNear));
}

/// Writes macroblocks as CAVLC or CABAC has them.
class Entropy {
public:
    virtual ~Entropy() = default;
    // Each macroblock needs one call of Skip, Store or Continue and then one of EndBlock; the one
    // with `isLast` finishes the slice.
    virtual void Skip(Neighbours around) = 0;
    virtual void Store(Neighbours around, const Samples& block) = 0;
    /// Intra prediction from the left, without coefficients. `isFlat`: there is no macroblock on the left, so
    /// it becomes grey.
    virtual void Continue(Neighbours around, bool isFlat) = 0;
    virtual void EndBlock(bool isLast) = 0;
};

// CAVLC has no flag per skipped macroblock. Skip only counts, and the run is written before the
// next coded macroblock or at the end of the slice.
class PlainEntropy final : public Entropy {
public:
    PlainEntropy(BitWriter& out, H264Macroblocks::Type type) : out_(out), type_(type) {}

    void Skip(Neighbours) override { ++skipped_; }
    void Store(Neighbours, const Samples& block) override {
        // Type 25 is I_PCM. Its samples start at a whole byte, hence the zeros after the type.
        constexpr uint32_t kStored = 25;
        WriteType(kStored);
        while (out_.Position() % 8 != 0) out_.Bits(0, 1);
        for (const uint8_t sample : block) out_.Bits(sample, 8);
    }
    void Continue(Neighbours around, bool isFlat) override {
        // Both types are 16x16 intra prediction without luma or chroma coefficients: type 2 is
        // horizontal, type 3 takes the mean, which is 128 without neighbours.
        constexpr uint32_t kFromLeft = 2, kMeanOfNone = 3;
        WriteType(isFlat ? kMeanOfNone : kFromLeft);
        out_.Unsigned(isFlat ? 0 : 1);  // intra_chroma_pred_mode, as luma
        out_.Signed(0);
        // coeff_token depends on the number of coefficients in the neighbours.
        const auto count = [](Kind kind) { return kind == Kind::Stored ? 16 : 0; };
        int expected = count(around.left) + count(around.above);
        // Two available neighbours are averaged, rounding up: a stored one beside a skipped one
        // gives (16 + 0 + 1) / 2 = 8, which already selects the code of six bits.
        if (around.left != Kind::Outside && around.above != Kind::Outside) expected = (expected + 1) / 2;
        if (expected >= 8) {
            out_.Bits(3, 6);
        } else {
            const uint32_t ones = expected < 2 ? 1 : expected < 4 ? 2 : 4;
            out_.Bits((1u << ones) - 1, ones);
        }
    }
    void EndBlock(bool isLast) override {
        if (!isLast) return;
        if (skipped_ != 0) out_.Unsigned(skipped_);
        out_.Close();
    }

private:
    void WriteType(uint32_t type) {
        constexpr std::array<uint32_t, 3> kFirstIntra{5, 23, 0};
        if (type_ != H264Macroblocks::Type::I) out_.Unsigned(std::exchange(skipped_, 0));
        out_.Unsigned(kFirstIntra[static_cast<size_t>(type_)] + type);
    }

    BitWriter& out_;
    const H264Macroblocks::Type type_;
    uint32_t skipped_ = 0;
};

// Coding a bit adapts its context, so the order of bits and their contexts must be exactly what a
// decoder expects. An object serves one slice. `type_` holds the contexts of mb_type here, not the
// slice type.
class ArithmeticEntropy final : public Entropy {
public:
    ArithmeticEntropy(BitWriter& out, H264Macroblocks::Type type, uint32_t table)
        : out_(out),
          coder_(out),
          isIntra_(type == H264Macroblocks::Type::I),
          isB_(type == H264Macroblocks::Type::B) {
        struct Line {
            int slope, offset;
        };
        constexpr Line kSkip[3][3] = {
            {{23, 33}, {23, 2}, {21, 0}}, {{22, 25}, {34, 0}, {16, 0}}, {{29, 16}, {25, 0}, {14, 0}}};
        constexpr Line kIsIntra[3] = {{1, 9}, {-2, 9}, {-10, 51}};
        constexpr Line kIntra[] = {{20, -15},  {2, 54},  {3, 74},  {-28, 127},
                                   {-23, 104}, {-6, 53}, {-1, 54}, {7, 51}};
        constexpr Line kIntraInP[3][4] = {{{5, 57}, {-13, 78}, {-11, 65}, {1, 62}},
                                          {{2, 65}, {-6, 71}, {-13, 79}, {5, 52}},
                                          {{26, 16}, {-4, 85}, {-24, 102}, {5, 57}}};
        constexpr Line kSkipInB[] = {{18, 64}, {9, 43}, {29, 0}};
        constexpr Line kTypeInB[] = {{26, 67}, {16, 90}, {9, 104}, {-46, 127}, {-20, 104}};
        constexpr Line kIntraInB[] = {{1, 67}, {-13, 78}, {-11, 65}, {1, 62}};
        constexpr Line kHasCoefficients[4][4] = {{{-17, 123}, {-12, 115}, {-16, 122}, {-11, 115}},
                                                 {{-7, 92}, {-5, 89}, {-7, 96}, {-13, 108}},
                                                 {{0, 80}, {-5, 89}, {-7, 94}, {-4, 92}},
                                                 {{11, 80}, {5, 76}, {2, 84}, {5, 78}}};
        constexpr Line kChroma[] = {{-9, 83}, {4, 86}, {0, 97}, {-7, 72}};
        // The initial states depend on the slice's quantiser, here 0, so the slice header has to
        // give the same value.
        const auto of = [](Line line) { return CabacContext::OfH264(line.slope, line.offset, 0); };
        const size_t set = std::min(table, 2u);
        std::ranges::transform(isB_ ? kSkipInB : kSkip[set], skip_.begin(), of);
        std::ranges::transform(kTypeInB, typeInB_.begin(), of);
        isIntraContext_ = of(kIsIntra[set]);
        if (isIntra_) {
            std::ranges::transform(kIntra, type_.begin(), of);
        } else if (isB_) {
            std::ranges::transform(kIntraInB, type_.begin(), of);
        } else {
            std::ranges::transform(kIntraInP[set], type_.begin(), of);
        }
        std::ranges::transform(kHasCoefficients[isIntra_ ? 0 : set + 1], coefficients_.begin(), of);
        std::ranges::transform(kChroma, chroma_.begin(), of);
        quantizer_ = of({0, 41});
    }

    void Skip(Neighbours around) override { coder_.Bit(skip_[CodedAround(around)], true); }
    void Store(Neighbours around, const Samples& block) override {
        BeginType(around);
        // This bit tells PCM from other intra types and ends the arithmetic code, so that the
        // samples can follow as plain bits. Restart then begins a new code, while the contexts
        // keep their states.
        coder_.End(true);
        for (const uint8_t sample : block) out_.Bits(sample, 8);
        coder_.Restart();
    }
    void Continue(Neighbours around, bool isFlat) override {
        BeginType(around);
        coder_.End(false);
        const std::array<size_t, 4> places =
            isIntra_ ? std::array<size_t, 4>{3, 4, 6, 7} : std::array<size_t, 4>{1, 2, 3, 3};
        for (size_t i = 0; i < 4; ++i) coder_.Bit(type_[places[i]], i == (isFlat ? 2 : 3));
        // The context counts neighbours with a chroma mode other than 0. Flat macroblocks have
        // mode 0 and stored ones have none, so neither counts.
        const size_t alike = (around.left == Kind::Continued) + (around.above == Kind::Continued);
        coder_.Bit(chroma_[alike], !isFlat);
        if (!isFlat) coder_.Bit(chroma_[3], false);
        coder_.Bit(quantizer_, false);
        // For an intra macroblock, a neighbour outside the slice counts as having coefficients, as
        // does PCM. Left stored and above skipped gives context 1.
        const auto counts = [](Kind kind) { return kind == Kind::Outside || kind == Kind::Stored; };
        coder_.Bit(coefficients_[counts(around.left) + 2 * counts(around.above)], false);
    }
    void EndBlock(bool isLast) override { coder_.End(isLast); }

private:
    static size_t CodedAround(Neighbours around) {
        const auto counts = [](Kind kind) { return kind >= Kind::Stored; };
        return size_t{counts(around.left)} + counts(around.above);
    }
    void BeginType(Neighbours around) {
        if (!isIntra_) {
            coder_.Bit(skip_[CodedAround(around)], false);
            if (!isB_) coder_.Bit(isIntraContext_, true);
        }
        // In B slices, intra types have the prefix 111101. Its last three bits share a context
        // with the first bit of the type itself, so all of them must use `type_[0]`.
        if (isB_) {
            for (const size_t place : {CodedAround(around), size_t{3}, size_t{4}})
                coder_.Bit(typeInB_[place], true);
            for (const bool bit : {true, false, true}) coder_.Bit(type_[0], bit);
        }
        coder_.Bit(type_[isIntra_ ? CodedAround(around) : 0], true);
    }

    BitWriter& out_;
    CabacEncoder coder_;
    const bool isIntra_, isB_;
    std::array<CabacContext, 3> skip_;
    std::array<CabacContext, 5> typeInB_;
    CabacContext isIntraContext_, quantizer_;
    std::array<CabacContext, 8> type_;
    std::array<CabacContext, 4> coefficients_, chroma_;
};

/// Finds the smallest allowed difference with which `write` has enough space, and writes the picture with it.
template <typename Write>
void FindRoom(const Write& write) {
    if (write(0)) return;
    // `tooLittle` has failed, and `enough` has succeeded or is the largest possible difference.
    // Halving 255 takes at most 8 steps. The last call repeats the chosen attempt, because the
    // output holds whatever was written last; its result can't change anything more.
    int tooLittle = 0, enough = UINT8_MAX;
    while (enough - tooLittle > 1) {
        const int middle = (tooLittle + enough) / 2;
        (write(middle) ? enough : tooLittle) = middle;
    }
    write(enough);
}

}  // namespace

uint32_t H264Macroblocks::Columns() const { return (width + kMacroblock - 1) / kMacroblock; }
uint32_t H264Macroblocks::Rows() const { return (height + kMacroblock - 1) / kMacroblock; }

void H264Macroblocks::Write(BitWriter& out) const {
    const BitWriter header = out;
    FindRoom([&](int mayDiffer) {
        out = header;
        return WriteSlice(out, 0, Columns() * Rows(), mostBytes, mayDiffer);
    });
}

void H264Macroblocks::Write(ByteList& units,
                            const std::function<void(BitWriter& out, uint32_t first)>& begin) const {
    constexpr size_t kHeaderBytes = 64;
    const uint32_t count = Columns() * Rows(), step = std::clamp(perSlice, 1u, count);
    const size_t start = units.size();
    FindRoom([&](int mayDiffer) {
        units.resize(start);
        bool hadRoom = true;
        for (uint32_t first = 0; first < count; first += step) {
            // Counts the units already written and 64 bytes for each later slice. With 100
            // macroblocks and 40 per slice, the first slice reserves for 99 / 40 = 2 more.
            const size_t reserved = units.size() - start + (count - first - 1) / step * kHeaderBytes;
            BitWriter out;
            begin(out, first);
            // Slices are written even after one had no room, as the last attempt must give a
            // complete picture.
            hadRoom &= WriteSlice(out, first, std::min(first + step, count),
                                  mostBytes - std::min(mostBytes, reserved), mayDiffer);
            AppendUnit(units, out.Bytes());
        }
        return hadRoom;
    });
}

bool H264Macroblocks::WriteSlice(BitWriter& out, uint32_t first, uint32_t end, size_t most,
                                 int mayDiffer) const {
    const std::unique_ptr<Entropy> entropy =
        isArithmetic
            ? std::unique_ptr<Entropy>(std::make_unique<ArithmeticEntropy>(out, type, arithmeticTable))
            : std::make_unique<PlainEntropy>(out, type);
    const uint32_t columns = Columns(), rows = Rows();
    const auto predict = [&](uint32_t column, uint32_t row) {
        const auto load = [&](size_t list) {
            // References are whole coded pictures, so their edge is that of the last macroblock,
            // not that of the visible picture as for the input.
            const uint32_t codedWidth = columns * kMacroblock, codedHeight = rows * kMacroblock;
            if (chromaShift == 0) return LoadSamples(references[list], column, row, codedWidth, codedHeight);
            return LoadShifted(references[list], column, row, codedWidth, codedHeight, chromaShift);
        };
        Samples prediction = load(0);
        if (type == Type::B) {
            std::ranges::transform(prediction, load(1), prediction.begin(),
                                   [](int a, int b) { return static_cast<uint8_t>((a + b + 1) / 2); });
        }
        return prediction;
    };
    constexpr size_t kStoredBytes = sizeof(Samples) + 4, kContinuedBytes = 2;
    size_t escapes = 0;
    const auto isFull = [&](uint32_t number, const Samples& block) {
        const size_t left = columns * rows - number;  // macroblocks left, also in later slices
        const size_t rowsToBegin =
            (end - 1) / columns - number / columns;  // these start without a left neighbour
        // Storing this macroblock must leave 2 bytes for each one left, and 388 + 192 for each
        // further row of the slice, whose first macroblock may have to be stored with the most
        // escapes. For macroblock 25 of 100 in 10 columns, 9 - 2 = 7 rows are still to begin.
        return out.Position() / 8 + escapes + kStoredBytes + EscapesOf(block) + left * kContinuedBytes +
                   rowsToBegin * (kStoredBytes + sizeof(Samples) / 2) >
               most;
    };
    // Use predictions only while the PCM samples of all remaining macroblocks might not fit.
    const auto spares = [&](uint32_t number) {
        return mayDiffer > 0 &&
               out.Position() / 8 + escapes + (columns * rows - number) * kStoredBytes > most;
    };
    bool hadRoom = true;
    // Macroblocks of other slices don't count as neighbours.
    std::vector<Kind> above(columns, Kind::Outside);
    Kind left = Kind::Outside;
    for (uint32_t number = first; number < end; ++number) {
        const uint32_t column = number % columns, row = number / columns;
        if (column == 0) left = Kind::Outside;
        const Neighbours around{left, above[column]};
        Samples block = LoadSamples(input, column, row, width, height);
        // With constrained intra prediction, samples of inter macroblocks, such as skipped ones,
        // can't be used to predict intra ones.
        const bool mayContinue = left != Kind::Outside && !(constrainedIntra && left == Kind::Skipped);
        const Samples continued = mayContinue ? ContinueSamples(coded, column, row) : Samples{};
        const bool isFresh = column >= freshFrom && column < freshEnd;
        const int difference = spares(number) ? mayDiffer : 0;
        const bool mayBeSkipped = type != Type::I && !isFresh;
        const Samples prediction = mayBeSkipped ? predict(column, row) : Samples{};
        if (mayBeSkipped && AreAlike(prediction, block, difference)) {
            left = Kind::Skipped;
            entropy->Skip(around);
            // From here on, `block` is what the decoder shows, not the input.
            block = prediction;
        } else if (const bool continues = mayContinue && AreAlike(continued, block, difference);
                   continues || (mayContinue && isFull(number, block))) {
            // If the macroblock continues only for lack of space, its error is unlimited, so the
            // attempt counts as failed and FindRoom tries a larger difference.
            hadRoom &= continues;
            left = Kind::Continued;
            entropy->Continue(around, false);
            block = continued;
        } else if (number == first && number != 0 && isFull(number, block)) {
            // The first macroblock of a later slice has nothing to continue, and earlier slices
            // may have used up the space. Grey takes few bits, and 128 is what a decoder predicts
            // without neighbours.
            hadRoom = false;
            left = Kind::Flat;
            entropy->Continue(around, true);
            block.fill(128);
        } else {
            left = Kind::Stored;
            entropy->Store(around, block);
            escapes += EscapesOf(block);
        }
        above[column] = left;
        StoreSamples(block, coded, column, row);
        entropy->EndBlock(number + 1 == end);
    }
    return hadRoom;
}

}  // namespace sim
