#include "power/decode_power_queue.h"

#include <algorithm>

namespace mmd {

void DecodePowerQueue::CopyEventRecord(std::span<const std::byte> record) {
    std::copy_n(record.begin(), std::min(record.size(), eventRecord_.size()), eventRecord_.begin());
}

}  // namespace mmd
