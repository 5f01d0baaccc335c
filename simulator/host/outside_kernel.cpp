/*
 * Turns a C++ function into a program that the simulated GPU can launch. `Compile` declares the
 * arguments, wraps the function in a callable, registers the program and returns its declaration
 * as container bytes. The function itself runs later: a launch reads its arguments in declared
 * order through `Take` and hands them over with the number of work items.
 */
#include "simulator/host/outside_kernel.h"

#include <cstring>
#include <utility>

#include "simulator/gpu/shading/outside_programs.h"
#include "tools/progpack/container.h"

namespace sim {
namespace {

using Kind = OutsideKernel::Kind;

/// The declaration of an argument, as programs of this build have it.
programs::Argument Declare(const std::string& name, Kind kind) {
    switch (kind) {
        case Kind::Buffer: return programs::Buffer(name);
        case Kind::ReadImage: return programs::Read(name);
        case Kind::WriteImage: return programs::Write(name);
        case Kind::Number: break;
    }
    return programs::U32(name);
}

/// The value that a launch passes for an argument.
OutsideKernel::Value Take(const Arguments& arguments, const OutsideKernel::Argument& argument) {
    switch (argument.kind) {
        case Kind::Buffer: return {.memory = Buffer(arguments[argument.name]).memory};
        case Kind::ReadImage:
        case Kind::WriteImage: {
            const Texture texture = arguments[argument.name];
            const Image& image = texture.GetImage();
            return {
                .memory = image.memory, .width = image.width, .height = image.height, .pitch = image.pitch};
        }
        case Kind::Number: break;
    }
    return {.number = arguments[argument.name]};
}

}  // namespace

std::vector<std::byte> Compile(OutsideKernel kernel) {
    OutsideProgram program;
    for (const auto& argument : kernel.arguments) program.names.push_back(argument.name);
    for (size_t i = 0; i < program.names.size(); ++i)
        program.kernel.arguments.Add(Declare(program.names[i], kernel.arguments[i].kind));
    program.text = kernel.name;
    // Moves `kernel` into the callable, so its name and arguments have to be read before this.
    program.run = [kernel = std::move(kernel)](const Dispatch& dispatch) {
        const Arguments arguments(dispatch);
        std::vector<OutsideKernel::Value> values;
        for (const auto& argument : kernel.arguments) values.push_back(Take(arguments, argument));
        // Checked after the arguments were read; if the check fails, the launch ends without
        // calling the kernel.
        if (arguments.AreValid()) kernel.run(values, arguments.Items());
    };
    const OutsideProgram& added = AddProgram(std::move(program));
    // Reads from `added`, because `program` was moved from.
    const std::vector<uint32_t> words = progpack::PackKernel(added.kernel, added.text);
    const auto bytes = std::as_bytes(std::span(words));
    // Copies the bytes, which are only a view of the local `words`.
    return {bytes.begin(), bytes.end()};
}

}  // namespace sim
