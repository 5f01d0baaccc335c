#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace sim {

/// Which part of the GPU runs a command buffer, and so how its dwords are read.
enum class Engine : uint8_t {
    Graphics,   // packets of the command processor: draws, dispatches, copies
    Decode,     // register writes of the video decode engine
    Jpeg,       // register writes of the JPEG engine
    Packets,    // {size, type, payload} packets of the encode engines
    Registers,  // plain register writes
};

/// One half of a GPU address in a command buffer: the dword that holds it, counted from the first dword of
/// the submission, the value found there and the code of the field.
struct AddressHalf {
    uint32_t value = 0;
    uint32_t kind = 0;  // 0: this half is not recorded
    uint32_t dword = 0;
};

/// The library's note that a command buffer uses an allocation, and where its address stands.
struct Relocation {
    uint32_t allocation = 0;  // Allocation::id; 0: the reference names none
    AddressHalf low{};
    AddressHalf high{};
    uint32_t lastValue = 0;
    bool isLowAlone = false;  // the note leaves the high half to the host
};

/// One committed stretch of a command buffer. Its memory must stay as it is until the work has run.
struct Submission {
    Engine engine = Engine::Graphics;
    uint64_t context = 0;  // the host's context; video streams of different contexts are strangers
    uint64_t address = 0;  // GPU address of the first dword
    uint64_t streamAddress =
        0;  // GPU address of the allocation that holds the stream: offsets count from here
    uint32_t dwords = 0;
    bool isProtected = false;  // it works on protected memory, and can't write what it makes anywhere else
    std::vector<Relocation> relocations{};
    std::vector<uint64_t> after{};  // completion numbers of other contexts' work that has to be done before
    std::function<void()> done{};   // may be empty; called once the work has run, and must not call the GPU
};

}  // namespace sim
