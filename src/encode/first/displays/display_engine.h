#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "encode/first/displays/display_tables.h"
#include "encode/first/displays/driver_buffer.h"
#include "encode/first/engine/packet_builder.h"
#include "encode/first/settings/config.h"
#include "encode/framework/encode_stream.h"
#include "encode/framework/encode_submitter.h"

namespace mmd::first {

/// The first encode engine as it codes what a display shows. It takes the pictures itself and reports each in
/// a ring of records.
class DisplayEngine {
public:
    struct Session {
        uint32_t width = 0, height = 0;
        uint32_t streamKind = 1;
        uint32_t videoPid = 0;
        uint32_t records = 0;  ///< that the application wants; 0: as many as usual
    };

    DisplayEngine(GpuDevice& device, const Session& session, const EncodeStream& stream);
    DisplayEngine(const DisplayEngine&) = delete;
    DisplayEngine& operator=(const DisplayEngine&) = delete;
    ~DisplayEngine();

    Status Init();
    uint32_t ReferencePitch() const { return referencePitch_; }
    /// Empty unless the engine shares memory with the driver.
    const std::optional<engine::DriverAreas>& Areas() const { return areas_; }
    static constexpr uint32_t kOutputPerTask = 1'887'440;

    /// Busy while the engine's rings have no room for what it will write.
    Status Send(const Task& task);
    /// Whether the engine has room for a picture more, of any size.
    bool HasRoom();
    /// Whether the engine doesn't know the session: it has lost the first picture, or two in a row. The host
    /// can drop commands without a word, and reset the GPU. A new start waits until the application has taken
    /// all outputs, as the engine would write over them.
    bool MissesStart() const {
        const bool hasOutputs = read_ != known_ || picturesOnTheirWay_ != 0;
        return !hasOutputs && lostInTurn_ > uint32_t{knowsSession_};
    }
    /// What is ready, the oldest first; without `outputs` it is only counted.
    Status QueryOutputs(size_t& count, std::span<Output> outputs);
    /// The application is done with all outputs up to this one.
    void Retire(uint32_t frameId);

private:
    /// One of the two rings into which the engine writes.
    struct Ring {
        OwnedSurface buffer;
        std::span<std::byte> bytes;
        /// Outputs that began again at the ring's start, by their records.
        std::map<uint32_t, std::vector<std::byte>> joined;
    };
    /// Packets with filling that the engine left to the library.
    struct Filled {
        uint32_t frameId;
        std::vector<std::byte> packets;
    };

    bool CreateRing(Ring& ring, uint64_t bytes, uint32_t width) const;
    Status CreateReferences();
    Status CreateReferencesWithAreas();
    std::span<std::byte> Record(uint32_t index) const;
    engine::DisplayReport Report(uint32_t index) const;
    std::atomic_ref<uint32_t> Index(uint32_t engine::ReportIndices::*which) const;
    uint32_t WrittenIndex() const;
    void SetRead(uint32_t index);
    void ReleaseRecords();
    void TakeReports();
    void FindPictures();
    bool HasRecord();
    bool HasRoom(const Ring& ring, uint32_t engine::DisplayReport::*isThere,
                 engine::DisplayReport::Data engine::DisplayReport::*data, uint64_t most) const;
    std::optional<std::span<std::byte>> ReadOutput(Ring& ring, uint32_t index,
                                                   const engine::DisplayReport::Data& data,
                                                   uint32_t unused) const;
    bool ReadFirst(uint32_t index, Output& output);
    bool ReadSecond(uint32_t index, Output& output);
    void Fill(Output& output, uint32_t size);
    void PretendOutput();

    GpuDevice& device_;
    const Config& config_;
    const Session session_;
    const EncodeStream& stream_;
    const uint64_t recordBytes_;
    uint32_t records_ = 0;
    uint32_t referencePitch_ = 0;
    EncodeSubmitter submitter_;
    Ring first_, second_, feedback_;
    OwnedSurface references_;
    std::optional<engine::DriverAreas> areas_;
    EngineBuffers buffers_;
    std::optional<PacketBuilder> builder_;
    uint32_t read_ = 0;                ///< the oldest record that is still in use
    uint32_t known_ = 0;               ///< the record up to which the engine's reports are known
    uint32_t tasksOnTheirWay_ = 0;     ///< of which the engine may still tell
    uint32_t picturesOnTheirWay_ = 0;  ///< among these
    /// What the application has yet to release, by records; lost pictures have none.
    std::deque<std::optional<uint32_t>> pictures_;
    uint32_t nextFrameId_ = 1;  ///< of the first of these
    bool firstIsGone_ = false;  ///< of its outputs, and only the second one is left
    uint32_t lostInTurn_ = 0;
    bool knowsSession_ = false;  ///< the engine has told of a picture since the start
    /// The frame of which the application had room for the first output only.
    std::optional<uint32_t> divided_;
    /// One for each output that the application still has: without its filling a stream would fall behind.
    std::vector<Filled> filled_;
    std::optional<DriverBuffer> driverBuffer_;  ///< the driver lets go of it before the rest ends
};

}  // namespace mmd::first
