#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "encode/first/displays/driver_buffer.h"
#include "encode/first/engine/packet_builder.h"
#include "encode/first/settings/config.h"
#include "encode/framework/encode_stream.h"
#include "encode/framework/encode_submitter.h"

namespace mmd::first {

/// The first encode engine while it encodes what a display shows. For each picture, it writes encoded data
/// into one or two rings, and a report into another one, which says where the data are. Applications take
/// these outputs from the rings, and release them in order, which makes space for new ones.
class DisplayEngine {
public:
    /// The stream, as `EncodeDisplayRequest` describes it.
    struct Session {
        uint32_t width = 0, height = 0;
        uint32_t streamKind = 1;  ///< an `EncodeDisplayRequest::Kind`
        uint32_t videoPid = 0;    ///< of its transport packets
        uint32_t records = 0;     ///< outputs that may wait for the application; 0: default
    };

    DisplayEngine(GpuDevice& device, const Session& session, const EncodeStream& stream);
    DisplayEngine(const DisplayEngine&) = delete;
    DisplayEngine& operator=(const DisplayEngine&) = delete;
    ~DisplayEngine();

    Status Init();
    /// Pitch of the reference buffer, in bytes.
    uint32_t ReferencePitch() const { return referencePitch_; }
    /// Parts of the reference buffer that only engines need that share memory with the driver; else empty.
    const std::optional<engine::DriverAreas>& GetDriverAreas() const { return driverAreas_; }
    static constexpr uint32_t kOutputPerTask = 1'887'440;  ///< bytes that a picture can have at most

    /// Submits a task. `Busy` while the rings don't have space for a picture of any size, or for the report.
    Status Send(const Task& task);
    /// Whether the rings have space for another picture of any size.
    bool HasRoom();
    /// Whether the session must be started again, as the engine doesn't know it: the first picture was lost,
    /// or two in a row. Direct3D 9 hosts can drop commands silently, and the GPU may have been reset. Only
    /// true once the application has taken all outputs, as the engine would overwrite them.
    bool MissesStart() const {
        const bool hasOutputs = oldestReport_ != nextReport_ || unreportedPictures_ != 0;
        return !hasOutputs && lostInARow_ >= (knowsSession_ ? 2u : 1u);
    }
    Status QueryOutputs(size_t& count, std::span<Output> outputs);
    void Retire(uint32_t frameId);

private:
    /// A buffer that the engine writes again and again from start to end.
    struct Ring {
        OwnedSurface buffer;
        std::span<std::byte> bytes;  ///< its memory for the CPU
        /// Copies of outputs that wrap around the ring's end, by the index of their report.
        std::map<uint32_t, std::vector<std::byte>> joined;
    };
    /// A picture's transport packets with filling, which the engine leaves to the library to add.
    struct Filled {
        uint32_t frameId;
        std::vector<std::byte> packets;
    };

    bool CreateRing(Ring& ring, uint64_t bytes, uint32_t width) const;
    Status CreateReferences();
    Status CreateReferencesWithDriverAreas();
    /// The report with that index in the ring, as bytes and as a copy of the record.
    std::span<std::byte> ReportBytes(uint32_t index) const;
    engine::DisplayReport Report(uint32_t index) const;
    /// One of the two indices before the reports. It is atomic, as the engine accesses it at the same time.
    std::atomic_ref<uint32_t> Index(uint32_t engine::ReportIndices::*which) const;
    uint32_t WrittenIndex() const;
    void SetOldestReport(uint32_t index);
    void ReleaseReports();
    void TakeReports();
    void FindPictures();
    bool HasFreeReport();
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
    const uint64_t reportSize_;  ///< of a report, in bytes
    uint32_t reportCount_ = 0;   ///< number of reports in the ring
    uint32_t referencePitch_ = 0;
    EncodeSubmitter submitter_;
    /// First output (video, or all in packets), second output (plain sound), and reports.
    Ring firstOutputs_, secondOutputs_, reports_;
    OwnedSurface references_;
    std::optional<engine::DriverAreas> driverAreas_;  ///< for `GetDriverAreas`
    EngineBuffers buffers_;
    std::optional<PacketBuilder> builder_;
    uint32_t oldestReport_ = 0;        ///< oldest report whose output isn't released yet
    uint32_t nextReport_ = 0;          ///< oldest report that `TakeReports` hasn't read yet
    uint32_t unreportedTasks_ = 0;     ///< submitted tasks without a report so far
    uint32_t unreportedPictures_ = 0;  ///< pictures among these
    /// Indices of the reports of all pictures that the application has yet to release; empty for lost ones.
    std::deque<std::optional<uint32_t>> pictures_;
    uint32_t nextFrameId_ = 1;      ///< number of the first of these
    bool firstIsReleased_ = false;  ///< the application has released that picture's first output only
    uint32_t lostInARow_ = 0;       ///< pictures lost since the last report
    bool knowsSession_ = false;     ///< the engine has reported about a picture since the start
    /// Number of the picture whose second output didn't fit into the application's last list.
    std::optional<uint32_t> halfListed_;
    /// Packets with filling, until the application releases the picture.
    std::vector<Filled> filled_;
    std::optional<DriverBuffer> driverBuffer_;  ///< last, so that the driver releases it first
};

}  // namespace mmd::first
