#include "kernels/shader/shader_program.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "tools/progpack/shader_code.h"

namespace mmd::shader_program_test {
namespace {

TEST(ShaderTables, PixelProgramsCarryTheirExportsInAllForms) {
    for (const std::span<const ShaderProgram> table : kShaderTables) {
        EXPECT_TRUE(std::ranges::is_sorted(table, std::ranges::less_equal(), &ShaderProgram::shader));
        for (const ShaderProgram& program : table) {
            if (program.isCompute) continue;
            SCOPED_TRACE(NumberOf(program.shader));
            const auto& [places, length, variants, formatWord] = program.exports;
            const std::span<const uint32_t> code = program.pixel.code;
            ASSERT_EQ(code.size(), formatWord + 2);
            EXPECT_EQ(formatWord / 64, (formatWord + 1) / 64) << "the GPU reads both words of one line";
            for (size_t i = 0; i < places.size(); ++i) {
                const uint32_t form = code[formatWord] >> 4 * i & 15;
                const size_t variant = variants + (i * ColorExports::kFormats + form) * length;
                EXPECT_TRUE(
                    std::ranges::equal(code.subspan(places[i], length), code.subspan(variant, length)));
            }
        }
    }
}

TEST(ShaderTables, FormWordAvoidsTheEndOfALine) {
    EXPECT_EQ(progpack::PlaceFormWord(62), 62u);
    EXPECT_EQ(progpack::PlaceFormWord(63), 64u);
    EXPECT_EQ(progpack::PlaceFormWord(64), 64u);
}

}  // namespace
}  // namespace mmd::shader_program_test
