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

/// Writes the packets of one task, in its engine's dialect. It keeps its first failure, so that only the end
/// needs a look at it.
class PacketBuilder {
public:
    explicit PacketBuilder(const PacketDialect& dialect) : dialect_(dialect) {}

    const PacketDialect& Dialect() const { return dialect_; }

    /// What the engine is told first about a task.
    struct TaskBegin {
        const HwSurface* sessionBuffer = nullptr;
        uint32_t streamId = 0;
        uint32_t task = 0;
        uint32_t records = 0;      ///< that the engine will write about it
        bool isSubmission = true;  ///< for engines that want to know where a submission ends
    };
    /// Begins a task: what follows belongs to it.
    void Begin(const TaskBegin& begin);
    /// Tells the engine where the task ends. Whatever went wrong since its begin is the answer.
    Status Finish();

    /// Where a packet's record names memory. That of no plane is 0.
    template <class Record>
    struct Place {
        packet::Address Record::*field;
        const HwSurface* plane;
    };
    /// What the engine's packet has no room for is left out. Engines that lack the packet get none.
    template <class Record>
    void Write(Packet packet, const Record& record,
               std::initializer_list<Place<std::type_identity_t<Record>>> places = {}) {
        const auto words = std::bit_cast<std::array<uint32_t, sizeof(Record) / sizeof(uint32_t)>>(record);
        const std::span payload = WriteWords(packet, words);
        for (const auto& [field, plane] : places) PutAddress(packet, payload, WordOf(field), plane);
    }
    void Write(Packet packet) { WriteWords(packet, {}); }

    /// The surface that an optional packet names has ended: the engine hears that there is none.
    void TakeBack(Packet packet);
    void WriteHeaderUnit(HeaderUnit unit, std::span<const std::byte> bytes);
    void WriteSliceHeader(const SliceTemplate& header);

    /// The task asks for what the engine can't do.
    void Refuse(Status status = Status::NotSupported) {
        if (status_ == Status::Ok) status_ = status;
    }
    Status Result() const { return status_; }

    /// A stretch of memory that the engine reads or writes.
    struct MemoryUse {
        const HwSurface* plane = nullptr;
        uint32_t offset = 0, bytes = 0;

        bool operator==(const MemoryUse&) const = default;
    };
    /// What the packets so far let the engine do with the memory of others. Its own buffers don't count.
    /// For hosts that want to know what a submission uses; those that there are look at the addresses.
    void ListAllocations(std::vector<MemoryUse>& read, std::vector<MemoryUse>& written) const;

    std::span<uint32_t> Words() { return std::span(words_).first(used_); }
    std::span<const PacketAddress> Addresses() const { return std::span(addresses_).first(addressCount_); }

private:
    static constexpr size_t kHeaderWords = 2;

    template <class Record>
    static size_t WordOf(packet::Address Record::*field) {
        static constexpr Record kAny{};
        return static_cast<size_t>(reinterpret_cast<const uint32_t*>(&(kAny.*field)) -
                                   reinterpret_cast<const uint32_t*>(&kAny));
    }
    std::span<uint32_t> WriteWords(Packet packet, std::span<const uint32_t> words);
    void PutAddress(Packet packet, std::span<const uint32_t> payload, size_t word, const HwSurface* plane);
    /// The payload of a new packet, all 0; empty when it doesn't fit.
    std::span<uint32_t> Append(uint32_t type, size_t bytes);

    const PacketDialect& dialect_;
    Status status_ = Status::Ok;
    size_t used_ = 0;
    size_t task_ = 0;  ///< where its packet stands
    bool isSubmission_ = false;
    size_t addressCount_ = 0;
    std::array<uint32_t, EncodeSubmitter::kMostDwords> words_;
    std::array<PacketAddress, EncodeSubmitter::kMostAddresses> addresses_;
    std::array<Packet, EncodeSubmitter::kMostAddresses> users_;  ///< of the addresses
};

}  // namespace mmd
