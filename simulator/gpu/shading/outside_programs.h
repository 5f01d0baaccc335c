#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "simulator/gpu/shading/program_registry.h"

namespace sim {

/// A program from outside this build, with its row.
struct OutsideProgram {
    std::string text{};
    std::vector<std::string> names{};  // of its arguments
    programs::Kernel kernel{};
    ComputeProgram program{};
    std::function<void(const Dispatch&)> run{};
};

/// It stays until the process ends, and gets a number that no other program has. Any thread may add one.
const OutsideProgram& AddProgram(OutsideProgram program);
/// Null for other numbers.
const OutsideProgram* FindOutsideProgram(uint32_t number);
/// What a kernel is called, wherever it comes from.
std::string_view NameOf(const programs::Kernel& kernel);

}  // namespace sim
