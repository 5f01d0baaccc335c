#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "programs/engines/decode_buffers.h"
#include "simulator/bitstream/bits.h"
#include "simulator/gpu/work.h"

namespace sim {

/// A buffer that a decode job hands to the engine.
struct EngineBuffer {
    using enum programs::decode_buffers::Use;

    uint32_t use = 0;
    uint64_t address = 0;
    uint32_t dword = 0;  // where the submission says so

    bool operator==(const EngineBuffer&) const = default;
};

/// The buffers of a decode job in the order in which the command buffer names them, whether it does so by
/// register writes or in one table.
std::vector<EngineBuffer> ReadDecodeJob(Work& work);

/// One register access of an engine that is driven by {register, value} pairs.
struct RegisterAccess {
    enum Type : uint8_t { Write = 0, Wait = 3 };

    uint8_t type = Write;  // other numbers are barriers between the engine's own parts
    uint8_t condition = 0;
    uint32_t number = 0;
    uint32_t value = 0;
    uint32_t dword = 0;
};

/// Command buffers of the JPEG engine and of the engine behind Engine::Registers.
std::vector<RegisterAccess> ReadRegisterAccesses(Work& work);

/// A picture that the JPEG engine is told to decode.
struct JpegJob {
    uint64_t bitstream = 0;
    uint32_t bitstreamBytes = 0;
    uint64_t target = 0;
    std::array<uint32_t, 2> pitches{};  // of luma and chroma rows, in bytes
    std::array<uint32_t, 2> offsets{};  // of the planes, from the target's address
    uint32_t dword = 0;
    bool isInTiles = false;

    bool operator==(const JpegJob&) const = default;
};

std::vector<JpegJob> ReadJpegJobs(Work& work);

/// A packet of the encode engines: {size in bytes, type, payload}.
struct EnginePacket {
    uint32_t type = 0;
    std::span<const uint32_t> payload;
    uint32_t dword = 0;  // of the size
};

std::vector<EnginePacket> ReadEnginePackets(Work& work);
/// An address in a packet, which takes two words: the high one comes first.
inline uint64_t AddressIn(std::span<const uint32_t> words, size_t at) {
    return uint64_t{words[at]} << 32 | words[at + 1];
}
/// Writes what an engine has coded into its ring, from `at` on; the answer is where the next output goes.
uint32_t WriteToRing(std::span<std::byte> ring, uint32_t at, ByteView bytes);

}  // namespace sim
