#pragma once

#include <atomic>
#include <map>
#include <utility>

#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/video_engine.h"

namespace sim {

/// The encode engines behind the first one, and the decode engine where it encodes. They code H.264 and HEVC
/// with the headers that the driver writes, and keep what they coded where the driver says. Work for the
/// first engine goes there.
class PacketEncodeEngine : public VideoEngine {
public:
    void Run(Work& work) override;
    void CloseContext(uint64_t context) override;

    /// After so many pictures the engine stops: it reports nothing any more.
    void StopAfter(uint32_t pictures) { left_ = pictures; }

    /// What engines may do though nobody asks for it.
    struct Manner {
        /// Spares the bits of each so many-th picture: it is left out, or repeats the one that it refers to
        /// where others refer to it.
        uint32_t sparesEach = 0;
        uint32_t mostReports = UINT32_MAX;  // about a picture, though there may be more
    };
    /// To be changed while the engine has no work.
    void SetManner(const Manner& manner) { manner_ = manner; }

    struct Dialect;
    /// What the engine knows of a session, from one task to the next.
    struct Stream {
        bool isStarted = false;
        bool hasOtherInput = false;  ///< pictures are of another kind than the stream's
        uint32_t width = 0, height = 0, paddingRight = 0, paddingBottom = 0, referencePitch = 0;
        uint32_t layers = 1;
        bool isArithmetic = false;
        uint32_t arithmeticTable = 0;
        uint32_t mergeCandidates = 0;  // 0: slices tell
        bool constrainedIntra = false, tellsQuantizer = false, hasTenBits = false;
        std::array<int32_t, 2> chromaQuantizer{};
        bool deblocks = true;
        uint32_t orderBits = 0;                                   // 0: nobody has told
        uint32_t perSlice = UINT32_MAX, perSegment = UINT32_MAX;  // of the codec's blocks
        uint32_t pictures = 0;
        uint32_t written = 0;  // where the next output goes
    };

private:
    FirstEncodeEngine first_;
    std::map<std::pair<uint64_t, uint64_t>, Stream> streams_;  // by context and the session's buffer
    std::atomic<uint32_t> left_ = UINT32_MAX;
    Manner manner_;
};

}  // namespace sim
