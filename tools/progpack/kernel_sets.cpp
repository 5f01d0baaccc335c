#include <map>
#include <set>
#include <stdexcept>

#include "container.h"
#include "outputs.h"
#include "programs/kernels/all_kernels.h"
#include "programs/kernels/kernel_ids.h"
#include "source_text.h"

namespace progpack {
namespace {

using programs::Kernel;
using programs::ListedKernel;

void Check(const Kernel& kernel) {
    ForEachArgument(kernel, [&](const auto&, const programs::ArgumentPlace& place) {
        if (place.offset + place.bytes > programs::kArgumentBlockBytes)
            throw std::runtime_error(std::string(TextOf(kernel.name)) + " has more arguments than fit");
    });
}

void CheckAll() {
    std::set<Kernel::Name> seen;
    for (const auto& kernels : programs::kAllKernels) {
        for (const Kernel& kernel : kernels) {
            Check(kernel);
            if (!seen.insert(kernel.name).second)
                throw std::runtime_error(std::string(TextOf(kernel.name)) + " is declared twice");
        }
    }
}

/// The source text of one kernel set: its programs by index, then its kernels by id.
std::string WriteSet(uint32_t set, WordArrays& containers) {
    std::map<uint32_t, std::vector<const Kernel*>> members;
    std::string kernels;
    for (const ListedKernel& listed : programs::kListedKernels) {
        if (!IsListed(listed, set)) continue;
        const uint32_t program = ProgramOf(listed, set);
        std::vector<const Kernel*>& kernelsOfProgram = members[program];
        const Kernel* const kernel = programs::FindKernel(listed.name);
        if (kernel && HasCode(listed, set)) kernelsOfProgram.push_back(kernel);
        kernels.append("{KernelName(").append(std::to_string(uint32_t(listed.name))).append("), ");
        kernels.append(std::to_string(program)).append(", \"").append(listed.text).append("\"},\n");
    }
    std::string programs;
    for (const auto& [program, list] : members) {
        programs.append("{").append(std::to_string(program)).append(", ");
        programs.append(containers.NameOf(PackContainer(list))).append("},\n");
    }
    const std::string number = std::to_string(set);
    return "constexpr KernelSet::Program kPrograms" + number + "[] = {\n" + programs +
           "};\nconstexpr KernelSet::Kernel kKernels" + number + "[] = {\n" + kernels + "};\n";
}

}  // namespace

std::string WriteKernelSets() {
    CheckAll();
    WordArrays containers("kContainer");
    std::string sets, list;
    for (uint32_t set = 1; set <= programs::kKernelSets; ++set) {
        sets += WriteSet(set, containers);
        const std::string number = std::to_string(set);
        list.append("{kPrograms").append(number).append(", kKernels").append(number).append("},\n");
    }
    return "#include \"kernels/library/kernel_set.h\"\n\nnamespace mmd {\nnamespace {\n\n" +
           containers.Text() + sets + "\n}  // namespace\n\nconstinit const std::array<KernelSet, " +
           std::to_string(programs::kKernelSets) + "> kKernelSets{{\n" + list +
           "}};\n\n}  // namespace mmd\n";
}

}  // namespace progpack
