#include "simulator/gpu/command/register_file.h"

#include <algorithm>

namespace sim {

void RegisterFile::Write(uint32_t number, uint32_t value) {
    values_[number] = value;
    if (number == kScalerTaps) LoadTaps(value);
}

/// Each value contains two of a position's four taps, and says which. After the second pair they are
/// normalised to a sum of 1.
void RegisterFile::LoadTaps(uint32_t word) {
    const uint32_t isSecond = word >> 22 & 1, place = word >> 23 & 15, isDown = word >> 27 & 1;
    auto& direction = scalerTaps_.weights[isDown];
    if (place >= direction.size()) return;
    const auto weight = [](uint32_t code) {
        return float(code & 0x3FF) / 512 * ((code & 0x400) != 0 ? -1.0f : 1.0f);
    };
    std::array<float, 4>& taps = direction[place];
    taps[2 * isSecond] = weight(word >> 11);
    taps[2 * isSecond + 1] = weight(word);
    if (!isSecond) return;
    const float sum = taps[0] + taps[1] + taps[2] + taps[3];
    for (float& tap : taps) tap = sum != 0 ? tap / sum : 0;
    hasScalerTaps_ |= isDown && place == direction.size() - 1;
}

void RegisterFile::ClearContext() {
    std::fill(values_.get() + kContextSpace.first, values_.get() + kContextSpace.last + 1, 0);
}

}  // namespace sim
