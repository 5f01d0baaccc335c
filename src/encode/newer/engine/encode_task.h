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
#include "platform/sync.h"

namespace mmd {

/// What a session has made of a picture.
struct PictureDecision {
    uint32_t type = 0;     ///< 0 intra, 1 and 2 predicted
    bool isEntry = false;  ///< decoders can begin with it
    uint32_t code = 0;     ///< the codec's own: 1 for an H.264 IDR picture, an HEVC picture's type
    uint32_t layer = 0;
    int32_t longTermIndex = -1;  ///< that the picture was given
    uint32_t longTermMask = 0;   ///< of what it is predicted from
};

/// A piece of the stream for the application.
struct EncodeOutput {
    uint32_t task = 0;
    std::span<const std::byte> data{};
    bool isFirst = false, isLast = false;
    uint32_t tag = 0;  ///< 0 for headers that come before what the engine wrote, whose pieces have 1
    std::optional<std::array<uint32_t, 2>> statistics{};
    uint32_t encodeTime = 0;  ///< microseconds, of the decode engine
    bool mode = false;
    bool isLeftOut = false;  ///< the engine has written nothing for the picture
    bool isBroken = false;   ///< the picture needs one that the engine has lost, or is that itself
    PictureDecision picture{};
};

/// One piece of work for a packet engine: the start or the end of a session, or a picture.
class EncodeTask {
public:
    enum class Kind : uint32_t { Start = 1, End = 2, Picture = 3 };
    using Output = EncodeOutput;

    /// What the tasks of a session share.
    struct Context {
        const PacketDialect& dialect;
        EncodeRings& rings;
        VideoSurface& sessionBuffer;  ///< that the engine uses for each task
        const EncodeSubmitter& submitter;
        uint32_t streamId;
        const EncodeLog* log;   ///< null without one
        uint32_t lastSent = 0;  ///< the number of the last task that the engine got
    };

    explicit EncodeTask(const Context& context) : context_(context), packets_(context.dialect) {}

    Kind GetKind() const { return kind_; }
    uint32_t Number() const { return number_; }
    PacketBuilder& Packets() { return packets_; }
    /// Bytes that come out before those of the engine.
    void AddHeader(std::span<const std::byte> bytes) {
        header_.insert(header_.end(), bytes.begin(), bytes.end());
    }

    PictureDecision picture;
    VideoSurface* input = nullptr;  ///< what the engine reads; only until the task is sent
    /// Of what the application may change before the engine reads it: the picture, another one, and two
    /// buffers.
    static constexpr size_t kMostCopies = 4;
    std::vector<AllocationRef> copies;
    bool isConverted = false;  ///< a copy has the stream's depth, and the picture another one
    /// Keeps a copy for the engine. Null when there is none.
    VideoSurface* Keep(AllocationRef copy) {
        if (!copy) return nullptr;
        copies.push_back(std::move(copy));
        return copies.back().Surface();
    }
    /// What the engine writes besides the stream, and what can't be copied. It may end while the task waits.
    struct SurfaceInPlace {
        Packet packet;
        Ref<VideoSurface> surface;
    };
    static constexpr size_t kMostInPlace = 5;  // one for each packet that names such a surface
    std::vector<SurfaceInPlace> inPlace;

    // For the queue.
    Status Prepare(uint32_t number, Kind kind);
    Status Finish() { return packets_.Finish(); }
    bool MayDispatch(std::span<const std::unique_ptr<EncodeTask>> inFlight) const;
    TaskProgress PollOutput(EncodeOutput& output);
    bool IsIdle();
    void Release();

    /// The engine won't get it: it fails in its turn. The session knows that already.
    void GiveUp();
    /// The picture fails, whatever the engine makes of it.
    void Break() { isBroken_ = true; }
    bool IsBroken() const { return isBroken_; }

private:
    /// Takes the engine's reports about this task.
    void Collect();
    /// Whether the engine has no work any more though it hasn't reported about the task. It never will: the
    /// host can drop commands without a word.
    bool IsDropped() const;
    bool IsComplete() const;
    std::span<std::byte> DataOf(const packet::ReportedPiece& piece);

    const Context& context_;
    PacketBuilder packets_;
    Kind kind_{};
    uint32_t number_ = 0;
    std::vector<std::byte> header_;
    bool headerIsOut_ = false;
    uint32_t expectedRecords_ = 0;
    uint32_t heldBytes_ = 0, heldRecords_ = 0;  ///< room in the rings that the task takes, or may take
    std::vector<FeedbackRecord> records_;
    size_t nextRecord_ = 0;
    bool isBroken_ = false;
    bool isLost_ = false;            ///< the engine never got it, or has stopped meanwhile
    std::vector<std::byte> joined_;  ///< a piece that went on at the start of the ring
};

}  // namespace mmd
