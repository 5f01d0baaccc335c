/*
 * Turns a test's GPU description into the register word and input that the library factory takes,
 * and creates the library from them, naming the GPU in the message if that fails; it also renders
 * GPUs and rows as text.
 */
#include "addressing/swizzled_fixture.h"

#include <gtest/gtest.h>

#include "addressing/banked_fixture.h"

namespace mmd {

// GPUs that differ only in revision, `maxCompressedFragments` or `varBlockLog2` get the same text.
std::string Describe(const SwizzledGpu& gpu) {
    const SwizzleConfig& config = gpu.config;
    return "family " + std::to_string(gpu.family) + ", pipes 2^" + std::to_string(config.pipes) +
           ", interleave 2^" + std::to_string(config.interleave) + ", banks 2^" +
           std::to_string(config.banks) + ", engines 2^" + std::to_string(config.engines) + ", back ends 2^" +
           std::to_string(config.backendsPerEngine);
}

// The interleave is stored less 8, so it must be at least 8: 11 becomes 3, in the bits from 3 up.
// Nothing is masked, so a value too large for its field would change the next one.
SurfaceAddressingCreateInput CreateInput(const SwizzledGpu& gpu) {
    const SwizzleConfig& config = gpu.config;
    SurfaceAddressingCreateInput input;
    input.engine = 13;
    input.familyId = gpu.family;
    input.revision = gpu.revision;
    input.client = HeapClient();
    // The register's fields, each at its first bit.
    input.configWord = config.pipes | (config.interleave - 8) << 3 | config.maxCompressedFragments << 6 |
                       config.banks << 12 | config.engines << 19 | config.backendsPerEngine << 26;
    input.varBlockLog2 = gpu.varBlockLog2;
    return input;
}

std::string RowText(std::span<const uint64_t> row) {
    std::string text;
    for (const uint64_t word : row) {
        if (!text.empty()) text += ' ';
        std::string bits;
        for (uint32_t bit = 0; bit < 64; ++bit) {
            if (!(word >> bit & 1)) continue;
            if (!bits.empty()) bits += '^';
            // With 16 bits per axis, bit 19 gives "y3": 19 / 16 selects the letter, 19 % 16 the
            // number.
            bits += "xyzs"[bit / kBitsPerAxis] + std::to_string(bit % kBitsPerAxis);
        }
        // An empty word still adds text, which keeps the position of each entry equal to its
        // address bit.
        text += bits.empty() ? "0" : bits;
    }
    return text;
}

std::unique_ptr<SwizzledAddressing> CreateSwizzled(const SwizzledGpu& gpu) {
    SurfaceAddressingCreateOutput output;
    // A failed expectation doesn't return, so the cast below still runs.
    EXPECT_EQ(CreateSurfaceAddressing(CreateInput(gpu), output), AddressingStatus::Success) << Describe(gpu);
    return std::unique_ptr<SwizzledAddressing>(dynamic_cast<SwizzledAddressing*>(output.library.release()));
}

}  // namespace mmd
