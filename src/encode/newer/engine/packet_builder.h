#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <type_traits>
#include <vector>

#include "encode/framework/encode_submitter.h"
#include "encode/newer/engine/packet_dialect.h"
#include "programs/engines/newer_encoders/packets.h"
#include "services/status.h"

namespace mmd {

/// Writes the packets of one task for an encode engine. A `PacketDialect` knows the engines' types and sizes,
/// so callers write the same records for all. The first failure is kept, and `Finish` returns it.
class PacketBuilder {
public:
    explicit PacketBuilder(const PacketDialect& dialect) : dialect_(dialect) {}

    const PacketDialect& Dialect() const { return dialect_; }

    /// What the first packets of a task tell the engine.
    struct TaskBegin {
        const HwSurface* sessionBuffer = nullptr;
        uint32_t streamId = 0;
        uint32_t task = 0;     ///< number of the task
        uint32_t records = 0;  ///< how many reports the engine writes about it
        /// Whether to begin with the packet `Submission`, which tells some engines the total length. Analysis
        /// doesn't have it.
        bool hasSubmissionPacket = true;
    };
    /// Begins the packets of a new task; drops those of the last one.
    void Begin(const TaskBegin& begin);
    /// Writes the lengths that are known now. Returns the first failure since `Begin`.
    Status Finish();

    /// A field of a packet's record that gets the GPU address of `plane`, or 0 if that is null.
    template <class Record>
    struct Place {
        packet::Address Record::*field;
        const HwSurface* plane;
    };
    /// Appends a packet with `record`: only the fields that the engine's form of the packet has, and nothing
    /// if the engine has no such packet. `places`: which fields get addresses.
    template <class Record>
    void Write(Packet packet, const Record& record,
               std::initializer_list<Place<std::type_identity_t<Record>>> places = {}) {
        const auto words = std::bit_cast<std::array<uint32_t, sizeof(Record) / sizeof(uint32_t)>>(record);
        const std::span payload = WriteWords(packet, words);
        for (const auto& [field, plane] : places) PutAddress(packet, payload, WordOf(field), plane);
    }
    void Write(Packet packet) { WriteWords(packet, {}); }

    /// Clears a packet that was written for an optional surface, as the application has destroyed that.
    void DisablePacket(Packet packet);
    /// Writes a NAL unit that the engine puts in front of the picture.
    void WriteHeaderUnit(HeaderUnit unit, std::span<const std::byte> bytes);
    void WriteSliceHeader(const SliceTemplate& header);

    /// Has `Finish` fail with `status`, unless something has failed before. By default, the engine can't do
    /// what the task asks for.
    void Refuse(Status status = Status::NotSupported) {
        if (status_ == Status::Ok) status_ = status;
    }
    Status Result() const { return status_; }

    /// A range of memory that the engine reads or writes.
    struct MemoryUse {
        const HwSurface* plane = nullptr;
        uint32_t offset = 0, bytes = 0;

        bool operator==(const MemoryUse&) const = default;
    };
    /// Lists the memory that the engine will read and write for these packets, without what only the engine
    /// itself uses. For hosts that need such lists; those of today look at the addresses in the submission.
    void ListAllocations(std::vector<MemoryUse>& read, std::vector<MemoryUse>& written) const;

    std::span<uint32_t> Words() { return std::span(words_).first(used_); }
    std::span<const PacketAddress> Addresses() const { return std::span(addresses_).first(addressCount_); }

private:
    static constexpr size_t kHeaderWords = 2;  // of each packet: size in bytes, and type

    /// The position of an address in its record, in 32-bit words.
    template <class Record>
    static size_t WordOf(packet::Address Record::*field) {
        static constexpr Record kAny{};
        return static_cast<size_t>(reinterpret_cast<const uint32_t*>(&(kAny.*field)) -
                                   reinterpret_cast<const uint32_t*>(&kAny));
    }
    std::span<uint32_t> WriteWords(Packet packet, std::span<const uint32_t> words);
    void PutAddress(Packet packet, std::span<const uint32_t> payload, size_t word, const HwSurface* plane);
    std::span<uint32_t> Append(uint32_t type, size_t bytes);

    const PacketDialect& dialect_;
    Status status_ = Status::Ok;
    size_t used_ = 0;  ///< how many of `words_` have been written
    size_t task_ = 0;  ///< index in `words_` of the packet `Task`, into which `Finish` writes a length
    bool hasSubmissionPacket_ = false;  ///< the packets begin with `Submission`, which also gets a length
    size_t addressCount_ = 0;
    std::array<uint32_t, EncodeSubmitter::kMostDwords> words_;
    std::array<PacketAddress, EncodeSubmitter::kMostAddresses> addresses_;
    std::array<Packet, EncodeSubmitter::kMostAddresses> users_;  ///< the packet in which each address stands
};

}  // namespace mmd
