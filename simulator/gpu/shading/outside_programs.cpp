/*
 * Keeps a list of programs that are registered while the process runs, and finds them by number. A
 * program's number is 500 plus its position in the list, so a lookup is a subtraction and a bounds
 * check. Adding and finding take the same lock.
 */
#include "simulator/gpu/shading/outside_programs.h"

#include <deque>
#include <mutex>
#include <utility>

#include "programs/kernels/kernel_ids.h"

namespace sim {
namespace {

constexpr uint32_t kFirstNumber = 500;  // after all kernels of this build

std::mutex lock;
std::deque<OutsideProgram> added;  // a deque, so that references to its items stay valid

}  // namespace

const OutsideProgram& AddProgram(OutsideProgram program) {
    const std::scoped_lock guard(lock);
    const auto number = kFirstNumber + static_cast<uint32_t>(added.size());
    OutsideProgram& kept = added.emplace_back(std::move(program));
    kept.kernel.name = KernelName(number);
    // The function captures nothing, so it finds its program through the kernel's number. The lock
    // is free again before `run` starts, so a running program may register others.
    kept.program = {kept.kernel.name, [](const Dispatch& dispatch) {
                        FindOutsideProgram(uint32_t(dispatch.kernel->name))->run(dispatch);
                    }};
    return kept;
}

const OutsideProgram* FindOutsideProgram(uint32_t number) {
    const std::scoped_lock guard(lock);
    return number >= kFirstNumber && number - kFirstNumber < added.size() ? &added[number - kFirstNumber]
                                                                          : nullptr;
}

std::string_view NameOf(const programs::Kernel& kernel) {
    const OutsideProgram* const outside = FindOutsideProgram(uint32_t(kernel.name));
    return outside ? outside->text : TextOf(kernel.name);
}

}  // namespace sim
