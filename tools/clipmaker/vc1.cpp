#include <algorithm>
#include <cstddef>
#include <cstdlib>

#include "coders.h"

// There is no encoder for VC-1. This one knows intra pictures of the advanced profile that consist of flat
// blocks, each at most two steps brighter or darker than a neighbour, and pictures that only move others.

namespace {

constexpr int kVc1Width = 320, kVc1Height = 192, kSide = 8;
constexpr int kVc1Columns = kVc1Width / kSide, kVc1Rows = kVc1Height / kSide;
constexpr uint8_t kFieldCode = 0x0C, kFrameCode = 0x0D;
constexpr int kStep = 2;  // samples by which a predicted picture moves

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

/// Brightness of the blocks, from grey on. Those of a field fill the upper half.
class Levels {
public:
    /// What decoders expect of the next block: that of a neighbour, along the smaller change.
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

/// A wave that moves through the picture.
int Wish(int x, int y, int picture) { return std::abs((x + 2 * y + 3 * picture) % 48 - 24) * 2 - 24; }

uint16_t SampleOf(int level) {
    const int coefficient = kSide * level;
    return static_cast<uint16_t>(128 + ((12 * ((12 * coefficient + 4) >> 3) + 64) >> 7));
}

void WriteQuantizer(BitSink& out) { out.Put(4 << 1, 6); }

/// One bit for all macroblocks, told row by row.
void WriteForAll(BitSink& out, bool isSet) {
    out.Put(isSet, 1);
    out.Put(2, 3);
    out.Put(0, kVc1Rows / 2);
}

/// Luma samples of a frame or of a field, which has half the rows.
std::vector<uint16_t> CodeSamples(BitSink& out, int rows, int number) {
    WriteQuantizer(out);
    out.Put(2, 4);  // no coefficients are predicted, told row by row
    out.Put(0, rows / 2);
    out.Put(0, 3);  // tables of codes
    Levels levels;
    for (int macroblock = 0; macroblock < kVc1Columns * rows / 4; ++macroblock) {
        out.Put(1, 1);  // nothing but brightness
        for (int block = 0; block < 4; ++block) {
            const int x = macroblock % (kVc1Columns / 2) * 2 + block % 2;
            const int y = macroblock / (kVc1Columns / 2) * 2 + block / 2;
            const int expected = levels.Predict(x, y);
            const int difference = std::clamp(Wish(x, y, number) - expected, -2, 2);
            levels.At(x, y) = expected + difference;
            WriteDifference(out, difference);
        }
        out.Put(0, 4);  // grey
    }
    std::vector<uint16_t> samples;
    for (int y = 0; y < kSide * rows; ++y) {
        for (int x = 0; x < kVc1Width; ++x) samples.push_back(SampleOf(levels.At(x / kSide, y / kSide)));
    }
    return samples;
}

void WriteIntra(BitSink& out) { out.Put(6 << 1, 4); }

/// The last picture, moved to the left. All macroblocks but the first have its vector and are skipped.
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

/// The mean of the pictures around it, each moved half the way.
void CodeBetween(BitSink& out) {
    out.Put(2 << 1, 3);
    out.Put(0, 3);  // in the middle
    WriteQuantizer(out);
    out.Put(1, 1);
    WriteForAll(out, true);  // vectors are those of the next picture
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
        // In turn both fields are new, the first one, the second one, none.
        const int repeated = number % 4;
        for (const int field : {0, 1}) {
            BitSink out(field == 0 ? kFrameCode : kFieldCode);
            if (field == 0) out.Put((3 << 3 | repeated) << 2, 7);
            if ((repeated >> (1 - field) & 1) != 0) {
                WriteQuantizer(out);
                out.Put(3, 3);   // from the last field of the same lines, with one vector for each macroblock
                out.Put(0, 10);  // tables of codes
                for (int i = 0; i < kVc1Columns * kVc1Rows / 8; ++i) out.Put(1, 1);  // as it was there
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
