#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "encode/newer/engine/encode_log.h"
#include "encode/newer/engine/encode_rings.h"
#include "encode/newer/engine/encode_task_queue.h"
#include "encode/newer/engine/input_copies.h"
#include "encode/newer/engine/packet_builder.h"

namespace mmd {

/// What a session has decided about a picture. Applications read it with the output.
struct PictureDecision {
    uint32_t type = 0;             ///< a `PictureKind`
    bool isEntry = false;          ///< random access point: an IDR or CRA picture
    uint32_t pictureTypeCode = 0;  ///< H.264: 1 for an IDR picture; HEVC: a `HevcPictureType`
    uint32_t layer = 0;            ///< temporal layer
    int32_t longTermIndex = -1;    ///< number of the long-term reference that the picture becomes; -1: none
    /// The long-term reference from which the picture is predicted. H.264 has a bit for its number; 0: none.
    /// HEVC has the number itself; 0xFFFF: none. Fields, which have no such references, also have 0xFFFF.
    uint32_t usedLongTerm = 0;
};

/// A piece of the coded stream, as the application gets it.
struct EncodeOutput {
    /// Whether the data are headers that the library has written, or come from the engine. Through interface
    /// 106, applications get 1 for both.
    enum Tag : uint32_t { kHeaders = 0, kFromEngine = 1 };

    uint32_t task = 0;
    std::span<const std::byte> data{};
    bool isFirst = false, isLast = false;  ///< among the pieces of the picture
    Tag tag = kHeaders;
    std::optional<std::array<uint32_t, 2>> statistics{};  ///< only the engine knows what the values mean
    // The next two come only through interface 106. What the engine's modes are isn't known.
    uint32_t encodeTime = 0;  ///< microseconds
    bool isMode1 = false;
    bool isSkipped = false;  ///< rate control has skipped the picture: there is no data
    bool isBroken = false;   ///< the picture was lost, or refers to one that was
    PictureDecision picture{};
};

/// A task for an encode engine: the start or the end of a session, or a picture. It holds the packets that
/// are submitted and the surfaces that the engine uses, and then collects the engine's reports about it from
/// the rings. It waits in an `EncodeTaskQueue` until these have space for its results.
class EncodeTask {
public:
    enum class Kind : uint32_t { Start = 1, End = 2, Picture = 3 };
    using Output = EncodeOutput;

    /// What the tasks of a session share.
    struct Context {
        const PacketDialect& dialect;
        EncodeRings& rings;
        VideoSurface& sessionBuffer;  ///< memory that the engine uses for the whole session
        const EncodeSubmitter& submitter;
        uint32_t streamId;
        const EncodeLog* log;   ///< null: reports aren't logged
        uint32_t lastSent = 0;  ///< number of the last task that was submitted
    };

    explicit EncodeTask(const Context& context) : context_(context), packets_(context.dialect) {}

    Kind GetKind() const { return kind_; }
    uint32_t Number() const { return number_; }
    PacketBuilder& Packets() { return packets_; }
    /// Adds headers that the application gets before the engine's data.
    void AddHeader(std::span<const std::byte> bytes) {
        header_.insert(header_.end(), bytes.begin(), bytes.end());
    }

    PictureDecision picture;
    VideoSurface* input = nullptr;  ///< what the engine reads; only until the task is sent
    /// Copies of what the application may change too early: the picture, a second one, and two buffers.
    static constexpr size_t kMostCopies = 4;
    std::vector<AllocationRef> copies;
    bool isConverted = false;  ///< the picture has another format than the stream and than its copy
    /// Keeps a copy until the task is released, and returns its surface. Null if the copy couldn't be made.
    VideoSurface* Keep(AllocationRef copy) {
        if (!copy) return nullptr;
        copies.push_back(std::move(copy));
        return copies.back().Surface();
    }
    /// A surface of the application that the engine uses where it is, as it writes there or the surface can't
    /// be copied. The application may destroy it while the task waits.
    struct SurfaceInPlace {
        Packet packet;
        Ref<VideoSurface> surface;
    };
    /// `WrittenPicture`, `WrittenBuffer`, `ReadPicture`, `ReadBuffer` and `QpMap` each have one such surface.
    static constexpr size_t kMostInPlace = 5;
    std::vector<SurfaceInPlace> inPlace;

    // Called by `EncodeTaskPool` and `EncodeTaskQueue`, as `EncodeWork` describes.
    Status Prepare(uint32_t number, Kind kind);
    Status Finish() { return packets_.Finish(); }
    bool MayDispatch(std::span<const std::unique_ptr<EncodeTask>> inFlight) const;
    TaskProgress PollOutput(EncodeOutput& output);
    bool IsIdle();
    void Release();

    /// Marks the task as lost, as the engine won't get it. The session knows that already; the application
    /// gets the failure once it has polled the outputs of earlier tasks.
    void GiveUp();
    /// Has the picture fail even if the engine encodes it, as it refers to one that was lost.
    void Break() { isBroken_ = true; }
    bool IsBroken() const { return isBroken_; }

private:
    void Collect();
    bool IsDropped() const;
    bool IsComplete() const;
    std::span<std::byte> DataOf(const packet::ReportedPiece& piece);
    bool ReadReport(const FeedbackRecord& record, EncodeOutput& output);

    const Context& context_;
    PacketBuilder packets_;
    Kind kind_{};
    uint32_t number_ = 0;
    std::vector<std::byte> header_;             ///< what `AddHeader` has added
    bool headerIsOut_ = false;                  ///< the application has got it
    uint32_t expectedRecords_ = 0;              ///< how many reports the engine was asked for
    uint32_t heldBytes_ = 0, heldRecords_ = 0;  ///< space in the rings that the task takes, or may take
    std::vector<FeedbackRecord> records_;       ///< the engine's reports so far
    size_t nextRecord_ = 0;                     ///< the next one whose data the application gets
    bool isBroken_ = false;                     ///< `Break`: the picture fails in any case
    bool isLost_ = false;                       ///< the engine never got the task, or has dropped it
    std::vector<std::byte> joined_;             ///< data that wrapped around the end of its ring
};

}  // namespace mmd
