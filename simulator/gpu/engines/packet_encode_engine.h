#pragma once

#include <atomic>
#include <map>
#include <utility>

#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/video_engine.h"

namespace sim {

/// The encode engines after the first generation, and the decode engine of GPUs where that encodes, too. They
/// encode H.264 and HEVC with headers that the driver writes, and store reference pictures where the driver
/// says. Packets for the first generation are passed on to `FirstEncodeEngine`.
class PacketEncodeEngine : public VideoEngine {
public:
    void Run(Work& work) override;
    void CloseContext(uint64_t context) override;

    /// The engine hangs once it gets this many more pictures, and no longer reports anything, not even the
    /// last of them. 0: at once.
    void StopAfter(uint32_t pictures) { left_ = pictures; }

    /// Behaviour of some real engines that drivers must cope with.
    struct Manner {
        /// Skips every nth picture to save bits: it has no output, or repeats its reference if other pictures
        /// need it. 0: none.
        uint32_t sparesEach = 0;
        uint32_t mostReports = UINT32_MAX;  // most reports about a picture, which may have more parts
    };
    /// Only while the engine has no work.
    void SetManner(const Manner& manner) { manner_ = manner; }

    struct Dialect;
    /// State of a session.
    struct Stream {
        bool isStarted = false;
        bool hasOtherInput = false;  ///< the input has another format than the stream, such as RGB
        uint32_t width = 0, height = 0, paddingRight = 0, paddingBottom = 0, referencePitch = 0;
        uint32_t layers = 1;
        bool isArithmetic = false;
        uint32_t arithmeticTable = 0;  // cabac_init_idc
        uint32_t mergeCandidates = 0;  // MaxNumMergeCand; 0: read it from the slice headers
        bool constrainedIntra = false, tellsQuantizer = false, hasTenBits = false;
        std::array<int32_t, 2> chromaQuantizer{};
        bool deblocks = true;
        uint32_t orderBits = 0;  // length of slice_pic_order_cnt_lsb; 0: unknown
        uint32_t perSlice = UINT32_MAX, perSegment = UINT32_MAX;  // macroblocks or coding tree blocks
        uint32_t pictures = 0;
        uint32_t written = 0;  // position in the output ring
    };

private:
    FirstEncodeEngine first_;
    std::map<std::pair<uint64_t, uint64_t>, Stream>
        streams_;  // by context and address of the session's buffer
    std::atomic<uint32_t> left_ = UINT32_MAX;
    Manner manner_;
};

}  // namespace sim
