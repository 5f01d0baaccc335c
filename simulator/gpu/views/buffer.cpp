#include "simulator/gpu/views/buffer.h"

#include <algorithm>

namespace sim {

std::optional<Buffer> ReadBuffer(const Work& work, std::span<const uint32_t, 4> descriptor) {
    const uint32_t records = descriptor[2];
    Buffer buffer{.address = descriptor[0] | uint64_t{descriptor[1] & 0xFFFF} << 32,
                  .stride = descriptor[1] >> 16 & 0x3FFF};
    if (records == 0xFFFFFFFF && buffer.address < Memory::kFirstAddress) {
        buffer.coversAllMemory = true;
        return buffer;
    }
    // Depending on the binding, `records` counts bytes or strides. Taking the larger size never truncates the
    // data.
    const uint64_t bytes = uint64_t{records} * std::max(buffer.stride, 1u);
    const auto rest = work.ResolveRest(buffer.address);
    if (rest.empty() || !work.IsLinear(buffer.address, "a buffer")) return std::nullopt;
    buffer.memory = work.Guard(buffer.address, rest.first(std::min<uint64_t>(bytes, rest.size())));
    return buffer;
}

}  // namespace sim
