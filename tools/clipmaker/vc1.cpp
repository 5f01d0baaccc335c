#include <algorithm>
#include <cstddef>
#include <cstdlib>

#include "coders.h"

// There is no free encoder for VC-1, so this is a minimal one for the advanced profile. Its I pictures
// consist of flat 8 x 8 blocks, coded by their DC coefficients alone, each at most two steps from its
// predicted value. Its P and B pictures only move other pictures.

namespace {

constexpr int kVc1Width = 320, kVc1Height = 192, kSide = 8;
constexpr int kVc1Columns = kVc1Width / kSide, kVc1Rows = kVc1Height / kSide;
constexpr uint8_t kFieldCode = 0x0C, kFrameCode = 0x0D;
constexpr int kStep = 2;  // samples by which a predicted picture moves

/// Writes a bitstream unit, the highest bit first, behind its start code.
class BitSink {
public:
    explicit BitSink(uint8_t startCode) : bytes{0, 0, 1, startCode} {}

    void Put(uint32_t value, int bits) {
        while (bits-- > 0) {
            if (free_ == 0) bytes.push_back(0);
            free_ = free_ == 0 ? 7 : free_ - 1;
            bytes.back() |= static_cast<uint8_t>((value >> bits & 1) << free_);
        }
    }
    Bytes bytes;

private:
    int free_ = 0;
};

/// The DC levels of a picture's blocks, relative to mid-grey. A field uses the upper half.
class Levels {
public:
    /// The standard's DC prediction: the value of the left or the upper neighbour, whichever lies along the
    /// smaller change.
    int Predict(int x, int y) const {
        if (x == 0 && y == 0) return 0;
        if (x == 0) return At(0, y - 1);
        const int left = At(x - 1, y);
        if (y == 0) return left;
        const int above = At(x, y - 1), corner = At(x - 1, y - 1);
        return std::abs(above - corner) <= std::abs(corner - left) ? left : above;
    }
    int& At(int x, int y) { return levels_[static_cast<size_t>(y * kVc1Columns + x)]; }
    int At(int x, int y) const { return levels_[static_cast<size_t>(y * kVc1Columns + x)]; }

private:
    std::vector<int> levels_ = std::vector<int>(size_t{kVc1Columns} * kVc1Rows);
};

void WriteDifference(BitSink& out, int difference) {
    const int size = std::abs(difference);
    out.Put(1, size == 0 ? 1 : 2 * size);
    if (size != 0) out.Put(difference < 0, 1);
}

/// The DC level that a block should have: a triangular wave that moves through the film.
int Wish(int x, int y, int picture) { return std::abs((x + 2 * y + 3 * picture) % 48 - 24) * 2 - 24; }

uint16_t SampleOf(int level) {
    const int coefficient = kSide * level;
    return static_cast<uint16_t>(128 + ((12 * ((12 * coefficient + 4) >> 3) + 64) >> 7));
}

void WriteQuantizer(BitSink& out) { out.Put(4 << 1, 6); }

/// Writes a bitplane in row-skip mode that has the same bit for all macroblocks.
void WriteForAll(BitSink& out, bool isSet) {
    out.Put(isSet, 1);
    out.Put(2, 3);
    out.Put(0, kVc1Rows / 2);
}

/// Writes an I picture and returns its decoded luma samples. `rows` are rows of blocks: a field has half as
/// many.
std::vector<uint16_t> CodeSamples(BitSink& out, int rows, int number) {
    WriteQuantizer(out);
    out.Put(2, 4);  // a bitplane in row-skip mode: no AC prediction
    out.Put(0, rows / 2);
    out.Put(0, 3);  // which tables of variable-length codes
    Levels levels;
    for (int macroblock = 0; macroblock < kVc1Columns * rows / 4; ++macroblock) {
        out.Put(1, 1);  // the pattern of coded blocks: none has AC coefficients
        for (int block = 0; block < 4; ++block) {
            const int x = macroblock % (kVc1Columns / 2) * 2 + block % 2;
            const int y = macroblock / (kVc1Columns / 2) * 2 + block / 2;
            const int expected = levels.Predict(x, y);
            const int difference = std::clamp(Wish(x, y, number) - expected, -2, 2);
            levels.At(x, y) = expected + difference;
            WriteDifference(out, difference);
        }
        out.Put(0, 4);  // both chroma blocks are grey
    }
    std::vector<uint16_t> samples;
    for (int y = 0; y < kSide * rows; ++y) {
        for (int x = 0; x < kVc1Width; ++x) samples.push_back(SampleOf(levels.At(x / kSide, y / kSide)));
    }
    return samples;
}

void WriteIntra(BitSink& out) { out.Put(6 << 1, 4); }

/// Writes a P picture that shows the last one moved to the left. The first macroblock carries the motion
/// vector; all others are skipped and take it over by prediction.
void CodeMove(BitSink& out) {
    out.Put(0, 2);
    WriteQuantizer(out);
    out.Put(1, 1);  // one vector for each macroblock
    out.Put(0, 5);  // each says whether it is skipped
    out.Put(0, 6);  // tables of codes
    out.Put(0, 1);
    out.Put(0x32, 11);  // the vector
    for (int i = 1; i < kVc1Columns * kVc1Rows / 4; ++i) out.Put(1, 1);
}

/// Writes a B picture in direct mode: the mean of the two pictures around it, each moved half of the way.
void CodeBetween(BitSink& out) {
    out.Put(2 << 1, 3);
    out.Put(0, 3);  // in the middle
    WriteQuantizer(out);
    out.Put(1, 1);
    WriteForAll(out, true);  // direct mode: vectors are derived from the next picture's
    WriteForAll(out, true);  // skipped
    out.Put(0, 6);
}

std::vector<uint16_t> Move(const std::vector<uint16_t>& samples, int step) {
    std::vector<uint16_t> moved;
    for (int i = 0; i < static_cast<int>(samples.size()); ++i) {
        const int x = i % kVc1Width;
        moved.push_back(samples[static_cast<size_t>(i - x + std::clamp(x + step, 0, kVc1Width - 1))]);
    }
    return moved;
}

std::vector<uint16_t> Mean(std::vector<uint16_t> one, const std::vector<uint16_t>& other) {
    std::ranges::transform(one, other, one.begin(),
                           [](int a, int b) { return static_cast<uint16_t>((a + b + 1) / 2); });
    return one;
}

void Append(CodedFilm& film, BitSink& out) {
    out.Put(1, 1);
    AppendPacket(film.stream, out.bytes.data(), out.bytes.size());
}

void Show(CodedFilm& film, std::vector<uint16_t> luma) {
    const std::vector<uint16_t> grey(size_t{kVc1Width} * kVc1Height / 4, 128);
    film.pictures.push_back(
        {kVc1Width, kVc1Height, kVc1Width / 2, kVc1Height / 2, std::move(luma), grey, grey});
}

}  // namespace

CodedFilm CodeVc1(int pictures) {
    CodedFilm film;
    std::vector<uint16_t> last;
    for (int number = 0; number < pictures; number += 2) {
        BitSink out(kFrameCode);
        const bool moves = number % 4 != 0;
        std::vector<uint16_t> next;
        if (moves) {
            CodeMove(out);
            next = Move(last, kStep);
        } else {
            WriteIntra(out);
            next = CodeSamples(out, kVc1Rows, number);
        }
        Append(film, out);
        if (number > 0) {
            BitSink between(kFrameCode);
            CodeBetween(between);
            Append(film, between);
            const int half = moves ? kStep / 2 : 0;
            Show(film, Mean(Move(last, half), Move(next, -half)));
        }
        Show(film, next);
        last = std::move(next);
    }
    return film;
}

CodedFilm CodeVc1Fields(int pictures) {
    CodedFilm film;
    std::vector<uint16_t> frame(size_t{kVc1Width} * kVc1Height);
    for (int number = 0; number < pictures; ++number) {
        // Alternates between frames with two I fields, a P field second, a P field first, and two P fields. P
        // fields only repeat the last field with the same lines.
        const int repeated = number % 4;
        for (const int field : {0, 1}) {
            BitSink out(field == 0 ? kFrameCode : kFieldCode);
            if (field == 0) out.Put((3 << 3 | repeated) << 2, 7);
            if ((repeated >> (1 - field) & 1) != 0) {
                WriteQuantizer(out);
                out.Put(3, 3);  // refers to the last field of the same parity, with one vector per macroblock
                out.Put(0, 10);                                                      // tables of codes
                for (int i = 0; i < kVc1Columns * kVc1Rows / 8; ++i) out.Put(1, 1);  // skipped
            } else {
                const std::vector<uint16_t> lines = CodeSamples(out, kVc1Rows / 2, 2 * number + 9 * field);
                for (int y = 0; y < kVc1Height / 2; ++y) {
                    std::copy_n(lines.begin() + std::ptrdiff_t{y} * kVc1Width, kVc1Width,
                                frame.begin() + (ptrdiff_t{2} * y + field) * kVc1Width);
                }
            }
            Append(film, out);
        }
        Show(film, frame);
    }
    return film;
}
