#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "simulator/gpu/shading/program_registry.h"

namespace sim {

/// A kernel from outside this build (`Compile`), with its declaration.
struct OutsideProgram {
    std::string text{};                // its name
    std::vector<std::string> names{};  // of its arguments, which `kernel` refers to
    programs::Kernel kernel{};
    ComputeProgram program{};
    std::function<void(const Dispatch&)> run{};
};

/// Registers a program until the process ends, and gives it a unique number. Any thread may call.
const OutsideProgram& AddProgram(OutsideProgram program);
/// Null if the number is that of another program.
const OutsideProgram* FindOutsideProgram(uint32_t number);
/// A kernel's name, also for those from outside this build.
std::string_view NameOf(const programs::Kernel& kernel);

}  // namespace sim
