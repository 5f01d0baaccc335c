/*
 * Turns bits and their contexts into an arithmetic-coded stream. The coder keeps an interval that
 * begins at low_ and is range_ wide; Bit, Plain and End narrow it, and it is scaled up again while
 * Put writes leading bits that are settled. Bits that a carry could still change are only counted,
 * in outstanding_. After End(true), Restart must come before more is coded.
 */
#include "simulator/gpu/engines/cabac_encoder.h"

#include <algorithm>
#include <utility>

namespace sim {
namespace {

/// rangeTabLPS of the standard: the range of the less probable value, by state and by the current range.
constexpr uint8_t kUnlikelyRange[64][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205},
    {116, 142, 169, 195}, {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166},
    {95, 116, 137, 158},  {90, 110, 130, 150},  {85, 104, 123, 142},  {81, 99, 117, 135},
    {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},   {66, 80, 95, 110},
    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},
    {41, 50, 59, 69},     {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},
    {33, 41, 48, 56},     {32, 39, 46, 53},     {30, 37, 43, 50},     {29, 35, 41, 48},
    {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},     {23, 28, 33, 39},
    {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},
    {14, 18, 21, 24},     {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},
    {12, 14, 17, 20},     {11, 14, 16, 19},     {11, 13, 15, 18},     {10, 12, 15, 17},
    {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},      {8, 10, 12, 14},
    {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9},         {2, 2, 2, 2}};

/// transIdxLPS: the next state after the less probable value.
constexpr uint8_t kAfterUnlikely[64] = {0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12,
                                        13, 13, 15, 15, 16, 16, 18, 18, 19, 19, 21, 21, 22, 22, 23, 24,
                                        24, 25, 26, 26, 27, 27, 28, 29, 29, 30, 30, 30, 31, 32, 32, 33,
                                        33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 63};

// Splits values of 1 to 126 in the middle: the further from it, the surer the context. The limits
// keep the state at 62 or below. OfHevc(154, qp) gives slope 0 and offset 64, thus state 0 with 1
// as the likely value, whatever the qp.
CabacContext FromLine(int slope, int offset, int qp) {
    const int value = std::clamp((slope * std::clamp(qp, 0, 51) >> 4) + offset, 1, 126);
    return {static_cast<uint8_t>(value <= 63 ? 63 - value : value - 64), value > 63};
}

}  // namespace

CabacContext CabacContext::OfH264(int slope, int offset, int qp) { return FromLine(slope, offset, qp); }

CabacContext CabacContext::OfHevc(uint8_t initial, int qp) {
    return FromLine((initial >> 4) * 5 - 45, ((initial & 15) << 3) - 16, qp);
}

void CabacEncoder::Bit(CabacContext& context, bool bit) {
    // Between calls range_ is 256 to 510, so its bits 6 and 7 tell the quarter: 510 gives column
    // 3, and in state 0 the widths 240 and 270.
    const uint32_t unlikely = kUnlikelyRange[context.state][range_ >> 6 & 3];
    range_ -= unlikely;
    if (bit == context.likely) {
        if (context.state < 62) ++context.state;
    } else {
        low_ += range_;
        range_ = unlikely;
        // Must precede the change of state: only in state 0 does an unlikely bit swap the likely
        // value.
        if (context.state == 0) context.likely = !context.likely;
        context.state = kAfterUnlikely[context.state];
    }
    Renormalize();
}

void CabacEncoder::Plain(uint32_t bits, uint32_t count) {
    while (count-- > 0) {
        // Doubling low_ stands in for halving range_, so the limits here are twice those in
        // Renormalize.
        low_ <<= 1;
        if (bits >> count & 1) low_ += range_;
        if (low_ >= 1024) {
            Put(true);
            low_ -= 1024;
        } else if (low_ < 512) {
            Put(false);
        } else {
            low_ -= 512;
            ++outstanding_;
        }
    }
}

void CabacEncoder::End(bool ends) {
    range_ -= 2;
    if (!ends) return Renormalize();
    low_ += range_;
    // A width of 2 makes Renormalize shift seven times, up to 256.
    range_ = 2;
    Renormalize();
    Put((low_ >> 9 & 1) != 0);
    out_.Bits(low_ >> 8 & 1, 1);
    out_.Close();
}

void CabacEncoder::Restart() {
    low_ = outstanding_ = 0;
    range_ = 510;
    isFirst_ = true;
}

void CabacEncoder::Renormalize() {
    while (range_ < 256) {
        if (low_ < 256) {
            Put(false);
        } else if (low_ >= 512) {
            low_ -= 512;
            Put(true);
        } else {
            low_ -= 256;
            ++outstanding_;
        }
        range_ <<= 1;
        low_ <<= 1;
    }
}

void CabacEncoder::Put(bool bit) {
    // The interval starts below 512, so the first settled bit is 0 and is dropped. Counted bits
    // are the opposite of the bit that settles them: with two outstanding, 1 writes 100 and 0
    // writes 011.
    if (!std::exchange(isFirst_, false)) out_.Flag(bit);
    for (; outstanding_ > 0; --outstanding_) out_.Flag(!bit);
}

}  // namespace sim
