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

/// The memory that every group of packets names.
struct EngineBuffers {
    const HwSurface* references = nullptr;
    const HwSurface* output = nullptr;
    uint32_t outputAreaBytes = 0;  ///< of one instance
    const HwSurface* feedback = nullptr;
    uint32_t feedbackRecords = 0;
    const HwSurface* secondOutput = nullptr;  ///< of displays, for streams that aren't in packets
    uint32_t secondOutputBytes = 0;
};

/// Whether the settings let such a task go to the engine; tests keep some back.
bool ReachesEngine(const Config& config, TaskKind kind);

/// Writes the packets of tasks, one group for each task, until they are sent together.
class PacketBuilder {
public:
    struct Group {
        TaskKind kind{};
        /// Whether one of two pictures that are coded side by side needs the other.
        std::array<uint32_t, 2> dependencies{};
        uint32_t ringPosition = kNone;
        uint32_t instance = 0;
    };
    struct Options {
        bool reservesCache = false;
        /// The clocks that the engine can have; empty where nobody manages them.
        std::optional<std::array<VideoLoadTracker::Level, 6>> levels{};
        Playback* playback = nullptr;  ///< has packets for the tasks
    };

    PacketBuilder(const EngineBuffers& buffers, Options options) : buffers_(buffers), options_(options) {}

    /// `streamId` is the engine's name for the session.
    void Begin(uint32_t streamId);
    /// False: there is no room for all of it, so none was written. A flush has no task.
    bool WriteGroup(const Group& group, const Task* task);

    std::span<uint32_t> Packets() { return std::span(words_).first(count_); }
    std::span<const PacketAddress> Addresses() const { return addresses_; }

private:
    bool WriteTask(const Task& task);
    bool WriteStart(const TaskBlocks& blocks);
    bool WritePicture(const Task& task);
    /// The payload; empty when there is no room for it.
    std::span<uint32_t> AddPacket(uint32_t type, size_t payloadBytes);
    template <typename T>
    std::span<uint32_t> AddRecord(uint32_t type, const T& record) {
        const auto payload = AddPacket(type, sizeof record);
        if (!payload.empty()) Put(std::as_writable_bytes(payload), 0, record);
        return payload;
    }
    /// A packet without a payload.
    bool AddMark(uint32_t type);
    bool AddBuffer(uint32_t type, const HwSurface* plane, std::optional<uint32_t> size);
    std::span<uint32_t> AddBlock(const TaskBlocks& blocks, uint8_t slot);
    bool AddBlocks(const TaskBlocks& blocks, std::span<const uint8_t> slots);
    void NameAddress(std::span<uint32_t> payload, size_t offset, const HwSurface* plane);

    const EngineBuffers& buffers_;
    const Options options_;
    std::array<uint32_t, 1024> words_;
    size_t count_ = 0;
    std::vector<PacketAddress> addresses_;
};

}  // namespace mmd::first
