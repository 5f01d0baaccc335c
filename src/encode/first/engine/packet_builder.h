#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "encode/first/engine/task.h"
#include "encode/first/settings/config.h"
#include "encode/framework/encode_submitter.h"
#include "power/video_load_tracker.h"

namespace mmd::first {

class Playback;

/// The engine's buffers, to which every group of packets refers.
struct EngineBuffers {
    const HwSurface* references = nullptr;  ///< reference pictures, and memory of the engine's own
    const HwSurface* output = nullptr;      ///< encoded pictures, in an area for each engine instance
    uint32_t outputAreaBytes = 0;
    const HwSurface* feedback = nullptr;  ///< the ring of the engine's reports
    uint32_t feedbackRecords = 0;
    const HwSurface* secondOutput = nullptr;  ///< sound of displays without transport packets
    uint32_t secondOutputBytes = 0;
};

/// Whether tasks of that kind are sent to the engine. Test settings can drop them.
bool ReachesEngine(const Config& config, TaskKind kind);

/// Writes the packets of tasks for the engine, in a group for each task, and lists the GPU addresses in them.
/// Groups after one `Begin` are submitted together.
class PacketBuilder {
public:
    /// What the header of a task's group says.
    struct Group {
        TaskKind kind{};
        /// Whether the second of two pictures that are encoded at once refers to the first: in any way, and
        /// as a P picture in list 1. 0: no; yes is 1 in the first picture's group, and 2 in the second one's.
        std::array<uint32_t, 2> dependencies{};
        uint32_t ringPosition = kNone;  ///< index of the report; `kNone`: the engine appends it
        uint32_t instance = 0;
    };
    struct Options {
        bool reservesCache = false;  ///< a cache for virtual memory is reserved for the engine
        /// The clock levels that the engine can request. Empty if the library doesn't manage clocks.
        std::optional<std::array<VideoLoadTracker::Level, 6>> levels{};
        Playback* playback = nullptr;  ///< if not null, recorded packets replace those of all tasks
    };

    PacketBuilder(const EngineBuffers& buffers, Options options) : buffers_(buffers), options_(options) {}

    /// Drops all packets, and begins new ones for a session. `streamId`: its number at the engine.
    void Begin(uint32_t streamId);
    /// Adds the packets of a task, or of a flush if `task` is null. False if there is no space for all.
    bool WriteGroup(const Group& group, const Task* task);

    std::span<uint32_t> Packets() { return std::span(words_).first(count_); }
    std::span<const PacketAddress> Addresses() const { return addresses_; }

private:
    bool WriteTask(const Task& task);
    bool WriteStart(const TaskBlocks& blocks);
    bool WritePicture(const Task& task);
    std::span<uint32_t> AddPacket(uint32_t type, size_t payloadBytes);
    template <typename T>
    std::span<uint32_t> AddRecord(uint32_t type, const T& record) {
        const auto payload = AddPacket(type, sizeof record);
        if (!payload.empty()) Put(std::as_writable_bytes(payload), 0, record);
        return payload;
    }
    bool AddEmptyPacket(uint32_t type);
    bool AddBuffer(uint32_t type, const HwSurface* plane, std::optional<uint32_t> size);
    std::span<uint32_t> AddBlock(const TaskBlocks& blocks, uint8_t slot);
    bool AddBlocks(const TaskBlocks& blocks, std::span<const uint8_t> slots);
    void AddAddress(std::span<uint32_t> payload, size_t offset, const HwSurface* plane);

    const EngineBuffers& buffers_;
    const Options options_;
    std::array<uint32_t, 1024> words_;  ///< the packets, which begin with their size and type
    size_t count_ = 0;
    std::vector<PacketAddress> addresses_;
};

}  // namespace mmd::first
