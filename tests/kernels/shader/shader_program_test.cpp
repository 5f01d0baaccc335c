#include "kernels/shader/shader_program.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "tools/progpack/shader_code.h"

namespace mmd::shader_program_test {
namespace {

/// The instructions by which a pixel shader writes a colour depend on the format of the render target. Its
/// code ends with these instructions for all formats, and a dword with the formats of those that are in
/// place.
TEST(PixelShaderTables, HaveExportCodeForEachTargetFormat) {
    for (const std::span<const ShaderProgram> table : kShaderTables) {
        EXPECT_TRUE(std::ranges::is_sorted(table, std::ranges::less_equal(), &ShaderProgram::shader));
        for (const ShaderProgram& program : table) {
            if (program.isCompute) continue;
            SCOPED_TRACE(testing::Message() << "shader " << NumberOf(program.shader));
            const auto& [places, length, variants, formatWord] = program.exports;
            const std::span<const uint32_t> code = program.pixel.code;
            ASSERT_EQ(code.size(), formatWord + 2);  // the word with the formats, and one after it
            constexpr uint32_t kCacheLine = 64;      // dwords
            EXPECT_EQ(formatWord / kCacheLine, (formatWord + 1) / kCacheLine)
                << "the GPU needs both format words in one cache line";
            // For each render target, the instructions in place must be those for the format in that word:
            // four bits for each target.
            for (size_t i = 0; i < places.size(); ++i) {
                const uint32_t format = code[formatWord] >> 4 * i & 15;  // of target `i`
                const size_t variant = variants + (i * ColorExports::kFormats + format) * length;
                EXPECT_TRUE(
                    std::ranges::equal(code.subspan(places[i], length), code.subspan(variant, length)));
            }
        }
    }
}

TEST(PixelShaderTables, NeverSplitTheFormatWordsAcrossCacheLines) {
    // A cache line has 64 dwords, and both words must lie in the same one.
    EXPECT_EQ(progpack::PlaceFormWord(62), 62u);
    EXPECT_EQ(progpack::PlaceFormWord(63), 64u);
    EXPECT_EQ(progpack::PlaceFormWord(64), 64u);
}

}  // namespace
}  // namespace mmd::shader_program_test
