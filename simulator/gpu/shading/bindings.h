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

/// Images, samplers and buffers that a stage reaches through its user registers: as entries there or in
/// tables whose address stands there. What isn't bound or can't be used is a fault, and the answer null.
class Bindings {
public:
    /// The stage's user registers begin with `firstRegister`; as many of them are loaded as `limits` says,
    /// its second resource register.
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
    /// Constants.
    std::optional<Buffer> FindBuffer(uint32_t slot) const;
    std::optional<Buffer> FindWritableBuffer(uint32_t slot) const;
    /// Memory that each thread has a share of.
    std::optional<Buffer> FindScratch(uint32_t slot) const;

private:
    bool IsLoaded(const programs::UserDataRange& range, uint32_t count) const;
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
