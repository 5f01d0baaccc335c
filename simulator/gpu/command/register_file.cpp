#include "simulator/gpu/command/register_file.h"

#include <algorithm>

namespace sim {

void RegisterFile::Write(uint32_t number, uint32_t value) {
    values_[number] = value;
    if (number != kScalerTaps) return;
    scalerTaps_[nextTap_] = value;
    nextTap_ = (nextTap_ + 1) % scalerTaps_.size();
    if (nextTap_ == 0) hasScalerTaps_ = true;
}

void RegisterFile::ClearContext() {
    std::fill(values_.begin() + kContextSpace.first, values_.begin() + kContextSpace.last + 1, 0);
}

}  // namespace sim
