#include "kernels/library/kernel_library.h"

#include <climits>

#include "compute/compute_bed.h"
#include "programs/kernels/kernel_ids.h"

namespace mmd::kernel_library_test {
namespace {

struct NameCase {
    const char* text;
    std::array<uint32_t, 9> numbers;  // on each GPU of `kChipOfEachFamily`
};

TEST(KernelLibrary, KnowsTheKernelsOfEachGpu) {
    constexpr NameCase kNames[] = {
        {"copyImage", {1, 1, 1, 1, 1, 1, 1, 0, 0}},
        {"FullSearch16x16", {12, 12, 12, 12, 12, 12, 12, 0, 0}},  // kernel 33 has the same name
        {"FilterPolyphaseCSC44", {0, 0, 0, 66, 0, 66, 66, 0, 0}},
        {"HDRCombinedKernel_LUTBilinear", {0, 0, 0, 166, 0, 166, 166, 166, 166}},
        {"NV122RGB", {0, 0, 0, 0, 0, 0, 0, 154, 154}},
        {"PCOM_HDR_VideoNV12", {110, 110, 0, 110, 0, 110, 110, 110, 0}},
        {"nothing", {}},
    };
    for (size_t i = 0; i < std::size(sim::kChipOfEachFamily); ++i) {
        compute::ComputeBed bed({.chip = sim::kChipOfEachFamily[i]});
        for (const NameCase& c : kNames)
            EXPECT_EQ(uint32_t(KernelsOf(bed.device).NameOf(c.text)), c.numbers[i])
                << c.text << " on GPU " << i;
        EXPECT_EQ(bed.library.GetKernel(KernelName::None), nullptr);
        EXPECT_EQ(bed.library.GetKernel(KernelName{programs::kKernelNumbers}), nullptr);
        EXPECT_EQ(bed.library.GetProgram(programs::kKernelPrograms), nullptr);
        EXPECT_EQ(bed.library.GetKernel(KernelName::CopyImage) != nullptr, i < compute::kChipsWithBuiltIns);
    }
}

/// Kernels that can't be built are never used.
TEST(KernelLibrary, MakesWhatItLists) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(testing::Message() << "family " << chip.family);
        compute::ComputeBed bed({.chip = chip});
        const bool isFirst = chip.family == 110 || chip.family == 120;
        for (const programs::ListedKernel& kernel : programs::kListedKernels) {
            const auto id = uint32_t(kernel.name);
            const bool isPlainHdr = id == 110 || (id >= 112 && id <= 114) || id == 116 || id == 117;
            const bool isMissing =
                id == 115 || (id >= 144 && id <= 147) || (isFirst && id >= 110 && id <= 139 && !isPlainHdr);
            EXPECT_EQ(bed.library.GetKernel(kernel.name) != nullptr,
                      KernelsOf(bed.device).Find(kernel.name) && !isMissing)
                << id;
        }
    }
}

/// Frames are planned with the available kernels, so the answer must not change while memory is short.
TEST(KernelLibrary, KnowsWhatItHasWithoutMemory) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146}) {
        sim::Testbed bed({.chip = chip});
        KernelLibrary& library = *bed.OpenDx9().Library()->Get<KernelLibrary>().operator->();
        const auto listAll = [&] {
            std::vector<KernelName> names;
            for (const programs::ListedKernel& kernel : programs::kListedKernels)
                if (library.Has(kernel.name)) names.push_back(kernel.name);
            return names;
        };
        bed.faults.Fail(sim::Callback::CreateResource, INT_MAX);
        const std::vector<KernelName> without = listAll();
        EXPECT_EQ(library.GetContext(), nullptr);
        bed.faults = {};
        EXPECT_EQ(without, listAll()) << chip.family;
    }
}

TEST(KernelLibrary, BuildsAProgramOnce) {
    compute::ComputeBed bed;
    compute::Program* const program = bed.library.GetProgram(1);
    ASSERT_TRUE(program);
    const ComputeObjects copy = bed.library.GetComputeObjects(KernelName::CopyBuffer);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy.kernel, bed.library.GetKernel(KernelName::CopyBuffer));
    EXPECT_NE(copy.kernel, bed.library.GetKernel(KernelName::CopyBufferRect));
    EXPECT_EQ(program, bed.library.GetProgram(1));
    EXPECT_FALSE(bed.library.GetComputeObjects(KernelName::None));
    EXPECT_TRUE(KernelsOf(bed.device).Find(KernelName::FillPlaneLight));
    EXPECT_EQ(bed.library.GetKernel(KernelName::FillPlaneLight), nullptr) << "listed, but no program has it";
}

TEST(KernelLibrary, AlignsRectanglesToItems) {
    const auto align = [](uint64_t offset, uint64_t size, uint64_t span, uint64_t local) {
        const ItemRange items = AlignNDRangeToLocalSize({.size = {size, 1, 1}, .offset = {offset, 0, 0}},
                                                        {local, 1, 1}, {span, 1, 1});
        return std::pair{items.offset[0], items.size[0]};
    };
    EXPECT_EQ(align(5, 100, 4, 8), (std::pair<uint64_t, uint64_t>{1, 32}));
    EXPECT_EQ(align(0, 64, 1, 16), (std::pair<uint64_t, uint64_t>{0, 64}));
    EXPECT_EQ(align(7, 2, 4, 1), (std::pair<uint64_t, uint64_t>{1, 2}));
}

}  // namespace
}  // namespace mmd::kernel_library_test
