#pragma once

#include <atomic>
#include <cstdint>

namespace mmd {

class AdapterInfo;
class DecodeCaps;
class Settings;
enum class HeapType : uint32_t;

/// A number that one thread may change while others read it, as when the host changes a setting.
class SharedWord {
public:
    SharedWord(uint32_t value = 0) : value_(value) {}
    SharedWord(const SharedWord& other) : value_(other) {}
    SharedWord& operator=(const SharedWord& other) { return *this = static_cast<uint32_t>(other); }
    SharedWord& operator=(uint32_t value) {
        value_.store(value, std::memory_order_relaxed);
        return *this;
    }
    operator uint32_t() const { return value_.load(std::memory_order_relaxed); }

private:
    std::atomic<uint32_t> value_;
};

/// How a device's decoders and submitters work. Most of it are settings for tests and measurements.
struct DecodeConfig {
    /// Where a picture's bitstream, or its coefficients, are collected: in a ring of buffers with one size,
    /// or in a pool of several sizes. `OtherRing` does the same as `Ring`.
    enum class BufferType : uint32_t { Ring = 0, OtherRing = 1, Pool = 2 };

    /// Where the CPU-readable copies of decode targets lie.
    enum class IntermediateMode : uint32_t {
        Shared = 0,  ///< in a pool of surfaces that all targets share
        PerUse = 1,  ///< in a surface for each target, which is released once the application has read it
        Kept = 2,    ///< in a surface for each target, which is kept for its next pictures
    };

    /// Steps that succeed without doing their work, for tests: first six functions of `DecodeSession`.
    enum TossPoint : uint32_t {
        kCreateSubmitter = 0x1,
        kTeardown = 0x2,       ///< `Destroy`
        kFinishPicture = 0x4,  ///< `EndFrame`
        kExecute = 0x8,
        kExtension = 0x10,  ///< `ReadStatus`
        kQuerySurface = 0x20,
        kSubmit = 0x40,         ///< messages are made, but no submitter gets them
        kSendCommands = 0x200,  ///< commands are written, but the engine doesn't get them
        kFeedback = 0x400,      ///< the engine's reports are dropped
    };
    bool Tosses(TossPoint point) const { return tossPoints & point; }

    /// The statistics of a picture are a record in a file, which is begun when the picture is submitted and
    /// completed when the engine reports on it. Without the second switch, only the pictures that are in the
    /// queue when the stream ends get a record; without the first, none does.
    enum StatisticsSwitch : uint32_t { kBeginsRecords = 1, kCompletesRecords = 2 };

    /// Returns the configuration of a new device: `start`, with what the GPU and the settings change.
    static DecodeConfig Load(const Settings& settings, const DecodeCaps& caps, const AdapterInfo& info,
                             DecodeConfig start);
    static DecodeConfig Load(const Settings& settings, const DecodeCaps& caps, const AdapterInfo& info);
    /// Changes the values that the settings set.
    void LoadSettings(const Settings& settings);

    uint32_t numInputBuffers = 32;  ///< the most pictures that a stream decodes at a time
    bool disableRenaming = false;   ///< use `DecodeBufferRing::Kind::Distinct`
    BufferType bitstreamBufferType = BufferType::Pool;
    BufferType idctBufferType = BufferType::Pool;  ///< no effect: `bitstreamBufferType` holds for IDCT, too
    bool useIntermediateBuffers = false;           ///< collect bitstreams in the CPU's memory first
    bool copiesWords = false;                      ///< write aligned 32-bit words only to GPU memory
    bool delayedCreate = false;                    ///< open the engine's stream with the first picture
    IntermediateMode intermediateMode = IntermediateMode::Kept;
    uint32_t intermediateSurfaces = 16;  ///< in the pool of `IntermediateMode::Shared`
    bool copiesAtOnce = true;  ///< copy targets for the CPU as they are submitted, not when they are locked
    SharedWord tossPoints{};   ///< a union of `TossPoint`
    uint32_t profiling = 0;    ///< a setting without effect
    uint32_t statistics = 0;   ///< a union of `StatisticsSwitch`
    uint32_t performanceMode = 0;  ///< passed on to the engine with H.264 and HEVC
};

/// The heap for pictures: `heapType`, which the GPU prefers, or `Video` for protected ones up to family 143.
HeapType PictureHeap(const AdapterInfo& info, HeapType heapType, bool isProtected);

}  // namespace mmd
