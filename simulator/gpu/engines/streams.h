#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "programs/engines/decode_buffers.h"
#include "simulator/bitstream/bits.h"
#include "simulator/gpu/work.h"

namespace sim {

/// A buffer of a decode job, such as the message, the bitstream or the target.
struct EngineBuffer {
    using enum programs::decode_buffers::Use;

    uint32_t use = 0;
    uint64_t address = 0;
    uint32_t dword = 0;  // position in the submission

    bool operator==(const EngineBuffer&) const = default;
};

/// Reads the buffers of a decode job in their order. Depending on the GPU, they are in register writes or in
/// a table.
std::vector<EngineBuffer> ReadDecodeJob(Work& work);

/// A register access of an engine that is controlled by {register, value} pairs.
struct RegisterAccess {
    enum Type : uint8_t { Write = 0, Wait = 3 };

    uint8_t type = Write;  // others: barriers between parts of the engine
    uint8_t condition = 0;
    uint32_t number = 0;
    uint32_t value = 0;
    uint32_t dword = 0;
};

/// Reads command buffers of the JPEG engine and of `Engine::Registers`.
std::vector<RegisterAccess> ReadRegisterAccesses(Work& work);

/// An image for the JPEG engine to decode.
struct JpegJob {
    uint64_t bitstream = 0;
    uint32_t bitstreamBytes = 0;
    uint64_t target = 0;
    std::array<uint32_t, 2> pitches{};  // of luma and chroma, in bytes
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
/// An address in a packet: two dwords, the high half first.
inline uint64_t AddressIn(std::span<const uint32_t> words, size_t at) {
    return uint64_t{words[at]} << 32 | words[at + 1];
}
/// Writes an engine's output into a ring buffer, from `at` on, and returns the position for the next output.
uint32_t WriteToRing(std::span<std::byte> ring, uint32_t at, ByteView bytes);

}  // namespace sim
