#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace sim {

/// The part of the GPU that runs a command buffer, which determines the format of the commands.
enum class Engine : uint8_t {
    Graphics,   // packets of the command processor: draws, dispatches, copies
    Decode,     // register writes of the video decode engine
    Jpeg,       // register writes of the JPEG engine
    Packets,    // {size, type, payload} packets of the encode engines
    Registers,  // plain register writes
};

/// Half of a GPU address in a command buffer, as a reference records it.
struct AddressHalf {
    uint32_t value = 0;  // that the dword holds
    uint32_t kind = 0;   // code of the command's field; 0: this half isn't recorded
    uint32_t dword = 0;  // index in the submission
};

/// A reference: the library's record that a command buffer uses an allocation, and of where its address is.
struct Relocation {
    uint32_t allocation = 0;  // `Allocation::id`; 0: none
    AddressHalf low{};
    AddressHalf high{};
    uint32_t lastValue = 0;
    bool isLowAlone = false;  // the host adds the high half
};

/// A command buffer, or a part of one. Its memory must not change until the work has run.
struct Submission {
    Engine engine = Engine::Graphics;
    uint64_t context = 0;        // the host's context; each has video streams of its own
    uint64_t address = 0;        // GPU address of the first dword
    uint64_t streamAddress = 0;  // of the allocation that holds the command buffer; some offsets start here
    uint32_t dwords = 0;
    bool isProtected = false;  // works on protected memory, and can only write there
    std::vector<Relocation> relocations{};
    std::vector<uint64_t> after{};  // numbers of other contexts' submissions that must be done before
    std::function<void()> done{};   // may be empty; called once the work has run, and must not call the GPU
};

}  // namespace sim
