#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "programs/code_words.h"
#include "tools/progpack/chunk_writer.h"

namespace mmd::compute {

/// Address spaces of a kernel's pointers, as containers number them.
constexpr uint32_t kGlobal = 4, kLocal = 7;

/// A container, the file with compiled kernels that applications load. It has a single kernel, and is written
/// by a test. It consists of nested chunks, each with a tag of four letters; `src/compute/container.cpp`
/// reads them.
class TestContainer {
public:
    struct Argument {
        std::string_view name;
        uint32_t type = 8;    ///< 8: 32-bit unsigned numbers
        uint32_t width = 1;   ///< elements of a vector
        uint32_t memory = 0;  ///< the address space of a pointer; 0 for a value
        uint32_t buffer = 0;  ///< slot in which the GPU finds a buffer
        uint32_t elementBytes = 4;
        uint32_t offset = 0;  ///< of the value in the kernel's block of arguments, in bytes
        uint32_t access = 0;  ///< of an image: 2 read, 3 written
    };

    /// `id` is the number of the kernel whose code the container uses.
    explicit TestContainer(uint32_t id = 1) : id_(id) {}

    std::vector<Argument> arguments;
    uint32_t localBytes = 0;
    std::array<uint32_t, 3> groupSize{};  ///< 0: not required
    std::string_view name = "kernel";

    /// Data that belongs to the program: 1 binds it as constants in `dataSlot`, 2 as a buffer.
    uint32_t dataBinding = 0;
    uint32_t dataSlot = 0;
    std::vector<uint32_t> data;

    std::vector<std::byte> Pack() const {
        progpack::ChunkWriter out;
        out.Group("FILE", [&] {
            out.Group("PROG", [&] {
                out.Group("KERN", [&] { WriteKernel(out); });
                if (dataBinding == 0) return;
                out.Group("DSIN", [&] {  // the program's data
                    out.Number("DSLO", dataBinding);
                    out.Number("DSCB", dataSlot);
                    out.Words("DASE", data);
                });
            });
        });
        const auto bytes = std::as_bytes(std::span(out.GetWords()));
        return {bytes.begin(), bytes.end()};
    }

private:
    void WriteKernel(progpack::ChunkWriter& out) const {
        using programs::Code;
        out.Text("KNAM", name);
        out.Group("CSDA", [&] {                                          // the kernel's code
            out.Words("REGS", std::array<uint32_t, 5>{0xC0040, 0x9A0});  // 16 user registers
            // What the user registers hold: two entries, each with a kind, three zeros, the first register
            // and the number of registers. Kinds are a table of buffers and one of writable resources.
            constexpr uint32_t kBufferTable = 20, kWritableTable = 23;
            out.Number("UECO", 2);
            out.Words("UETA", std::array<uint32_t, 12>{kBufferTable, 0, 0, 0, 6, 2,  //
                                                       kWritableTable, 0, 0, 0, 8, 2});
            // The simulated GPU's form of code: the number of a kernel that it knows, and the same registers.
            out.Words(
                "ISAB",
                std::array{Word(Code::Program, uint32_t(programs::Stage::Compute)), id_,
                           programs::UserDataRange{programs::UserData::BufferTable, 6}.ToWord(),
                           programs::UserDataRange{programs::UserData::WritableResourceTable, 8}.ToWord(),
                           Word(Code::End)});
        });
        out.Number("LDSS", localBytes);
        out.Number("DSUA", dataSlot);
        if (groupSize[0] != 0) out.Words("WGRO", groupSize);
        // Each argument has the fields of `Argument`.
        for (const Argument& argument : arguments) {
            out.Group("KARG", [&] {
                out.Text("ANAM", argument.name);
                out.Number("ATYP", argument.type);
                out.Number("AACC", argument.access);
                out.Number("ASIZ", argument.width);
                out.Number("CBOF", argument.offset);
                out.Number("MEMT", argument.memory);
                out.Number("BUFN", argument.buffer);
                out.Number("DALG", argument.elementBytes);
                out.Number("POIN", argument.memory != 0);
            });
        }
    }

    const uint32_t id_;
};

}  // namespace mmd::compute
