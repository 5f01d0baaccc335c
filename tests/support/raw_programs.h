#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <functional>
#include <span>
#include <vector>

#include "simulator/host/host.h"

namespace mmd {

/// A draw or a dispatch as the GPU receives it. Registers and memory are read by their numbers, not by the
/// names that the library shares with the simulated GPU, so an error in these names shows.
class RawProgram {
public:
    explicit RawProgram(const sim::ProgramStart& start)
        : start_(start),
          main_(IsDraw() ? StageAt(kPixelProgram, kPixelData) : StageAt(kComputeProgram, kComputeData)) {}

    /// The number of the program: kernels have their own, shaders 1000 and more.
    uint32_t Number() const {
        const auto name = std::ranges::find(main_.code, 0x41u, [](uint32_t word) { return word >> 24; });
        return name == main_.code.end() ? 0 : name[1];
    }
    bool IsDraw() const { return start_.groups[0] == 0; }
    /// Number of thread groups in x, y and z; 0 for draws.
    const std::array<uint32_t, 3>& Groups() const { return start_.groups; }
    /// Threads of a group in x, y and z.
    std::array<uint32_t, 3> Threads() const {
        return {Register(kThreads), Register(kThreads + 1), Register(kThreads + 2)};
    }
    /// The value of a register of the GPU when the program started.
    uint32_t Register(uint32_t number) const { return start_.registers[number]; }

    /// The 32-bit values of a constant buffer, four for each register. Kernels have their arguments in slot
    /// 1.
    std::vector<uint32_t> Constants(uint32_t slot) const { return ConstantsOf(main_, slot); }
    /// The constants of the vertex shader, which positions a draw.
    std::vector<uint32_t> VertexConstants() const {
        return ConstantsOf(StageAt(kVertexProgram, kVertexData), 0);
    }
    /// The descriptor of an image that the program reads.
    std::vector<uint32_t> Image(uint32_t slot) const { return Descriptor(main_, 0, 17, 8, slot); }
    std::vector<uint32_t> Sampler(uint32_t slot) const { return Descriptor(main_, 1, 19, 4, slot); }
    /// The descriptor of what the program writes: images, and memory from slot 12 on.
    std::vector<uint32_t> Written(uint32_t slot) const { return Descriptor(main_, 4, 23, 8, slot); }

    /// The buffer's contents, from the address in its descriptor to its end, in 32-bit values.
    std::vector<uint32_t> Words(std::span<const uint32_t> descriptor) const {
        const uint32_t stride = std::max(descriptor[1] >> 16 & 0x3FFF, 1u);
        return Read(descriptor[0] | uint64_t{descriptor[1] & 0xFFFF} << 32, descriptor[2] * stride / 4);
    }

private:
    // Registers with the address of each kind of program, and the first of those with its arguments.
    static constexpr uint32_t kPixelProgram = 0x2C08, kPixelData = 0x2C0C, kVertexProgram = 0x2C48,
                              kVertexData = 0x2C4C, kComputeProgram = 0x2E0C, kComputeData = 0x2E40;
    static constexpr uint32_t kThreads = 0x2E07;  ///< in a group: x, y and z in three registers

    struct Stage {
        std::vector<uint32_t> code;
        uint32_t data;  ///< its first user register
    };

    std::vector<uint32_t> Read(uint64_t address, size_t count) const {
        std::vector<uint32_t> words;
        const auto bytes = start_.work.ResolveRest(address);
        words.resize(std::min(count, bytes.size() / 4));
        std::memcpy(words.data(), bytes.data(), 4 * words.size());
        return words;
    }
    uint64_t AddressAt(uint32_t number) const {
        return Register(number) | uint64_t{Register(number + 1) & 0xFFFF} << 32;
    }
    Stage StageAt(uint32_t code, uint32_t data) const { return {Read(AddressAt(code) << 8, 64), data}; }
    std::vector<uint32_t> ConstantsOf(const Stage& stage, uint32_t slot) const {
        const std::vector<uint32_t> descriptor = Descriptor(stage, 2, 20, 4, slot);
        return descriptor.empty() ? descriptor : Words(descriptor);
    }

    /// Descriptors lie in user registers, or in a table whose address is in a user register: the program's
    /// code says which.
    std::vector<uint32_t> Descriptor(const Stage& stage, uint32_t entry, uint32_t table, uint32_t size,
                                     uint32_t slot) const {
        for (const uint32_t word : stage.code) {
            const uint32_t kind = word >> 16 & 0xFF, at = stage.data + (word >> 8 & 0xFF);
            if (word >> 24 != 0x43) continue;
            if (kind == table) return Read(AddressAt(at) + 4 * size * slot, size);
            if (kind != entry || (word & 0xFF) != slot) continue;
            std::vector<uint32_t> words(size);
            for (uint32_t i = 0; i < size; ++i) words[i] = Register(at + i);
            return words;
        }
        return {};
    }

    const sim::ProgramStart& start_;
    const Stage main_;
};

/// Passes every program that the GPU starts to `look`, as long as this object lives.
class ProgramWatch {
public:
    ProgramWatch(sim::Host& host, const std::function<void(const RawProgram&)>& look) : gpu_(host.gpu) {
        gpu_.Watch([look](const sim::ProgramStart& start) { look(RawProgram(start)); });
    }
    ProgramWatch(const ProgramWatch&) = delete;
    ProgramWatch& operator=(const ProgramWatch&) = delete;
    ~ProgramWatch() { gpu_.Watch({}); }

private:
    sim::Gpu& gpu_;
};

inline float AsFloat(uint32_t word) { return std::bit_cast<float>(word); }

}  // namespace mmd
