#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "programs/code_words.h"
#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/views/buffer.h"
#include "simulator/gpu/views/image.h"
#include "simulator/gpu/views/sampler.h"
#include "simulator/gpu/work.h"

namespace sim {

/// Finds the images, samplers and buffers that a program uses. Their descriptors are either in the stage's
/// user registers, or in tables in memory whose addresses are there. If one is missing or invalid, that is a
/// fault, and the result empty.
class Bindings {
public:
    /// `firstRegister` is the stage's first user register. `limits` is its second resource register, which
    /// says how many of them the program gets. `ranges` says what each of them contains.
    Bindings(const Work& work, const RegisterFile& registers, uint32_t firstRegister, uint32_t limits,
             std::span<const programs::UserDataRange> ranges)
        : work_(work),
          registers_(registers),
          firstRegister_(firstRegister),
          loaded_((limits & 1 << 28) != 0 ? 32 : limits >> 1 & 31),
          ranges_(ranges) {}

    const Work& GetWork() const { return work_; }
    std::optional<Image> FindImage(uint32_t slot) const;
    std::optional<Image> FindWritableImage(uint32_t slot) const;
    std::optional<Sampler> FindSampler(uint32_t slot) const;
    /// A buffer of constants.
    std::optional<Buffer> FindBuffer(uint32_t slot) const;
    std::optional<Buffer> FindWritableBuffer(uint32_t slot) const;
    /// Memory in which each thread has a part of its own.
    std::optional<Buffer> FindScratch(uint32_t slot) const;

private:
    /// Whether the program gets `count` registers from the start of the range on; else that is a fault.
    bool IsLoaded(const programs::UserDataRange& range, uint32_t count) const;
    /// Returns the descriptor of a slot, from user registers of kind `entry` or from a table of kind `table`.
    template <size_t kWords>
    std::optional<std::array<uint32_t, kWords>> Find(programs::UserData entry, programs::UserData table,
                                                     uint32_t slot) const;

    const Work& work_;
    const RegisterFile& registers_;
    const uint32_t firstRegister_;
    const uint32_t loaded_;
    const std::span<const programs::UserDataRange> ranges_;
};

}  // namespace sim
