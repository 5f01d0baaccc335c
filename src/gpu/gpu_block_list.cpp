#include "gpu/gpu_block_list.h"

#include <algorithm>
#include <cstring>

namespace mmd {

size_t CountConstantRegisters(std::span<const ConstantRegister> constants) {
    size_t count = 0;
    for (const ConstantRegister& constant : constants) count = std::max(count, size_t{constant.index} + 1);
    return count;
}

void WriteConstantRegisters(std::span<std::byte> block, std::span<const ConstantRegister> constants) {
    for (const auto& [index, value] : constants) {
        const size_t offset = size_t{index} * sizeof(value);
        if (offset + sizeof(value) <= block.size()) std::memcpy(&block[offset], value.data(), sizeof(value));
    }
}

}  // namespace mmd
