#include <exception>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "outputs.h"

namespace {

struct Output {
    const char* file;
    std::string (*write)();
};

constexpr Output kOutputs[] = {
    {"kernel_sets.cpp", progpack::WriteKernelSets},
    {"shader_tables.cpp", progpack::WriteShaderTables},
};

}  // namespace

/// Packs the GPU programs that `programs/` declares into C++ sources of the library. Runs during the build.
int main(int count, char** arguments) {
    if (count != 2) {
        std::cerr << "usage: progpack FOLDER\n";
        return 2;
    }
    try {
        const std::filesystem::path folder = arguments[1];
        std::filesystem::create_directories(folder);
        for (const Output& output : kOutputs) {
            std::ofstream file(folder / output.file, std::ios::binary);
            if (!(file << output.write()).flush()) throw std::runtime_error("cannot write the sources");
        }
    } catch (const std::exception& failure) {
        std::cerr << "progpack: " << failure.what() << '\n';
        return 1;
    }
}
