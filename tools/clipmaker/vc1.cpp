#include <algorithm>
#include <cstdlib>

#include "coders.h"

// There is no encoder for VC-1. This one knows intra pictures of the advanced profile that consist of flat
// blocks, each at most two steps brighter or darker than a neighbour.

namespace {

constexpr int kVc1Width = 320, kVc1Height = 192, kSide = 8;
constexpr int kVc1Columns = kVc1Width / kSide, kVc1Rows = kVc1Height / kSide;

class BitSink {
public:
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

/// Brightness of the blocks, from grey on.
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

YuvPicture Draw(const Levels& levels) {
    const std::vector<uint16_t> grey(size_t{kVc1Width} * kVc1Height / 4, 128);
    YuvPicture picture{kVc1Width, kVc1Height, kVc1Width / 2, kVc1Height / 2, {}, grey, grey};
    for (int y = 0; y < kVc1Height; ++y) {
        for (int x = 0; x < kVc1Width; ++x) picture.y.push_back(SampleOf(levels.At(x / kSide, y / kSide)));
    }
    return picture;
}

}  // namespace

CodedFilm CodeVc1(int pictures) {
    CodedFilm film;
    for (int number = 0; number < pictures; ++number) {
        BitSink out;
        out.Put(6, 3);  // intra
        out.Put(0, 1);
        out.Put(4 << 1, 6);  // quantiser
        out.Put(2, 4);       // no coefficients are predicted, told row by row
        out.Put(0, kVc1Rows / 2);
        out.Put(0, 3);  // tables of codes
        Levels levels;
        for (int macroblock = 0; macroblock < kVc1Columns * kVc1Rows / 4; ++macroblock) {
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
        out.Put(1, 1);
        AppendPacket(film.stream, out.bytes.data(), out.bytes.size());
        film.pictures.push_back(Draw(levels));
    }
    return film;
}
