#include "kernels/library/kernel_library.h"

#include <climits>

#include "compute/compute_bed.h"
#include "programs/kernels/kernel_ids.h"

namespace mmd::kernel_library_test {
namespace {

struct NameCase {
    const char* text;
    /// The kernel's number on GPUs of the families 110, 120, 125, 130, 135, 141, 142, 143 and 146; 0: it has
    /// none.
    std::array<uint32_t, 9> numbers;
};

TEST(ComputeKernelLibrary, FindsKernelsByNameOnEachGpu) {
    constexpr NameCase kNames[] = {
        {"copyImage", {1, 1, 1, 1, 1, 1, 1, 0, 0}},
        {"FullSearch16x16", {12, 12, 12, 12, 12, 12, 12, 0, 0}},  // kernel 33 has the same name
        {"FilterPolyphaseCSC44", {0, 0, 0, 66, 0, 66, 66, 0, 0}},
        {"HDRCombinedKernel_LUTBilinear", {0, 0, 0, 166, 0, 166, 166, 166, 166}},  // none on older GPUs
        {"NV122RGB", {0, 0, 0, 0, 0, 0, 0, 154, 154}},
        {"PCOM_HDR_VideoNV12", {110, 110, 0, 110, 0, 110, 110, 110, 0}},
        {"nothing", {}},
    };
    for (size_t i = 0; i < std::size(sim::kChipOfEachFamily); ++i) {
        compute::ComputeBed bed({.chip = sim::kChipOfEachFamily[i]});
        for (const NameCase& c : kNames)
            EXPECT_EQ(uint32_t(KernelsOf(bed.device).NameOf(c.text)), c.numbers[i])
                << c.text << " on GPU " << sim::kChipOfEachFamily[i].family;
        // Invalid numbers have no kernel and no program.
        EXPECT_EQ(bed.library.GetKernel(KernelName::None), nullptr);
        EXPECT_EQ(bed.library.GetKernel(KernelName{programs::kKernelNumbers}), nullptr);
        EXPECT_EQ(bed.library.GetProgram(programs::kKernelPrograms), nullptr);
        // Newer GPUs lack the kernel for copies.
        EXPECT_EQ(bed.library.GetKernel(KernelName::CopyImage) != nullptr, i < compute::kChipsWithBuiltIns);
    }
}

/// Some kernels are listed for GPUs that have no program for them.
TEST(ComputeKernelLibrary, CanBuildEachKernelThatItLists) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        compute::ComputeBed bed({.chip = chip});
        const bool isOldGpu = chip.family == 110 || chip.family == 120;
        for (const programs::ListedKernel& kernel : programs::kListedKernels) {
            const auto id = uint32_t(kernel.name);
            // Kernels 110 to 139 compose HDR video. Old GPUs only have programs for the plain ones.
            const bool isHdr = id >= 110 && id <= 139;
            const bool isPlainHdr = id == 110 || (id >= 112 && id <= 114) || id == 116 || id == 117;
            const bool hasNoProgramAnywhere = id == 115 || (id >= 144 && id <= 147);
            const bool isMissing = hasNoProgramAnywhere || (isOldGpu && isHdr && !isPlainHdr);
            EXPECT_EQ(bed.library.GetKernel(kernel.name) != nullptr,
                      KernelsOf(bed.device).Find(kernel.name) && !isMissing)
                << "kernel " << id;
        }
    }
}

/// Frames are planned with the available kernels, so the answer must not change while memory is short.
TEST(ComputeKernelLibrary, ListsTheSameKernelsWhileMemoryIsShort) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146}) {
        sim::Testbed bed({.chip = chip});
        KernelLibrary& library = *bed.OpenDx9().Library()->Get<KernelLibrary>().operator->();
        const auto listAll = [&] {
            std::vector<KernelName> names;
            for (const programs::ListedKernel& kernel : programs::kListedKernels)
                if (library.Has(kernel.name)) names.push_back(kernel.name);
            return names;
        };
        // While no memory can be allocated, there is no context to build kernels in.
        bed.faults.Fail(sim::Callback::CreateResource, INT_MAX);
        const std::vector<KernelName> without = listAll();
        EXPECT_EQ(library.GetContext(), nullptr);
        bed.faults = {};
        EXPECT_EQ(without, listAll()) << "GPU " << chip.family;
    }
}

TEST(ComputeKernelLibrary, BuildsEachProgramOnlyOnce) {
    // Asked again for a program or a kernel, the library returns the same object.
    compute::ComputeBed bed;
    constexpr uint32_t kProgram = 1;  // any program
    compute::Program* const program = bed.library.GetProgram(kProgram);
    ASSERT_TRUE(program);
    const ComputeObjects copy = bed.library.GetComputeObjects(KernelName::CopyBuffer);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy.kernel, bed.library.GetKernel(KernelName::CopyBuffer));
    EXPECT_NE(copy.kernel, bed.library.GetKernel(KernelName::CopyBufferRect));
    EXPECT_EQ(program, bed.library.GetProgram(kProgram));
    EXPECT_FALSE(bed.library.GetComputeObjects(KernelName::None));
    EXPECT_TRUE(KernelsOf(bed.device).Find(KernelName::FillPlaneLight));
    EXPECT_EQ(bed.library.GetKernel(KernelName::FillPlaneLight), nullptr) << "listed, but no program has it";
}

/// Each work item processes some pixels in a row, and a GPU runs whole groups of items. They must cover the
/// range.
TEST(ComputeKernelLibrary, AlignsWorkRangesToWorkGroups) {
    // Returns the first item and the number of items for a range of pixels. `span`: pixels for each item;
    // `local`: items of a group.
    const auto align = [](uint64_t offset, uint64_t size, uint64_t span, uint64_t local) {
        const ItemRange items = AlignNDRangeToLocalSize({.size = {size, 1, 1}, .offset = {offset, 0, 0}},
                                                        {local, 1, 1}, {span, 1, 1});
        return std::pair{items.offset[0], items.size[0]};
    };
    // Pixels 5 to 104 need the items 1 to 26, which are rounded up to 4 groups of 8.
    EXPECT_EQ(align(5, 100, 4, 8), (std::pair<uint64_t, uint64_t>{1, 32}));
    EXPECT_EQ(align(0, 64, 1, 16), (std::pair<uint64_t, uint64_t>{0, 64}));
    // Pixels 7 and 8 belong to different items.
    EXPECT_EQ(align(7, 2, 4, 1), (std::pair<uint64_t, uint64_t>{1, 2}));
}

}  // namespace
}  // namespace mmd::kernel_library_test
