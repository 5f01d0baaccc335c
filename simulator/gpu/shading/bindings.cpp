/*
 * Turns a program's slot number into an image, sampler or buffer. A lookup names the kind of user
 * data for a descriptor held in user registers and the kind for a table in memory, and `Find`
 * takes the first range that fits. The raw words then go to a reader that can refuse them too, so
 * callers have to test the result.
 */
#include "simulator/gpu/shading/bindings.h"

namespace sim {

using programs::UserData;

// Counts from the stage's first user register: a range at register 12 that needs 8 ends at 20,
// which fails if 16 are loaded.
bool Bindings::IsLoaded(const programs::UserDataRange& range, uint32_t count) const {
    const uint32_t end = range.firstRegister + count;
    if (end > loaded_)
        work_.Report(FaultKind::BadArgument, end, "user registers needed, but ", loaded_, " are loaded");
    return end <= loaded_;
}

template <size_t kWords>
std::optional<std::array<uint32_t, kWords>> Bindings::Find(UserData entry, UserData table,
                                                           uint32_t slot) const {
    for (const programs::UserDataRange& range : ranges_) {
        const uint32_t first = firstRegister_ + range.firstRegister;
        if (range.kind == entry && range.slot == slot) {
            if (!IsLoaded(range, entry == UserData::Resource ? 8 : 4)) return std::nullopt;
            std::array<uint32_t, kWords> words;
            for (uint32_t i = 0; i < kWords; ++i) words[i] = registers_[first + i];
            return words;
        }
        // A table fits whatever the slot is, so one that comes earlier in `ranges_` wins over
        // registers for the same slot.
        if (range.kind == table) {
            if (!IsLoaded(range, 2)) return std::nullopt;
            const uint64_t address = registers_[first] | uint64_t{registers_[first + 1] & 0xFFFF} << 32;
            // Entries are as long as the descriptor: slot 3 lies 96 bytes into a table with eight
            // words each, or 48 with four.
            return work_.Load<std::array<uint32_t, kWords>>(address + 4 * kWords * slot);
        }
    }
    work_.Report(FaultKind::BadArgument, slot, "the program has no user data of kind ", uint32_t(entry));
    return std::nullopt;
}

std::optional<Image> Bindings::FindImage(uint32_t slot) const {
    const auto words = Find<8>(UserData::Resource, UserData::ResourceTable, slot);
    return words ? ReadImage(work_, *words) : std::nullopt;
}

std::optional<Image> Bindings::FindWritableImage(uint32_t slot) const {
    const auto words = Find<8>(UserData::WritableResource, UserData::WritableResourceTable, slot);
    return words ? ReadImage(work_, *words) : std::nullopt;
}

std::optional<Sampler> Bindings::FindSampler(uint32_t slot) const {
    const auto words = Find<4>(UserData::Sampler, UserData::SamplerTable, slot);
    return words ? ReadSampler(work_, registers_, *words) : std::nullopt;
}

std::optional<Buffer> Bindings::FindBuffer(uint32_t slot) const {
    const auto words = Find<4>(UserData::Buffer, UserData::BufferTable, slot);
    return words ? ReadBuffer(work_, *words) : std::nullopt;
}

std::optional<Buffer> Bindings::FindWritableBuffer(uint32_t slot) const {
    // Writable buffers share the table of writable images, so slots are eight words apart, and the
    // buffer takes the first four.
    const auto words = Find<8>(UserData::WritableResource, UserData::WritableResourceTable, slot);
    return words ? ReadBuffer(work_, std::span(*words).first<4>()) : std::nullopt;
}

std::optional<Buffer> Bindings::FindScratch(uint32_t slot) const {
    const auto words = Find<4>(UserData::ScratchTable, UserData::ScratchTable, slot);
    return words ? ReadBuffer(work_, *words) : std::nullopt;
}

}  // namespace sim
