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

/// How a device's decoders and submitters work. Most of the values come from settings for tests and
/// measurements, whose numbers the enumerations have.
struct DecodeConfig {
    /// Where a picture's bitstream, or its coefficients, are collected: in a `DecodeBufferRing`, or in a
    /// `BitstreamPool`. The setting has two values for the ring, which do the same.
    enum class BufferType : uint32_t { Ring = 0, OtherRing = 1, Pool = 2 };

    /// Where the CPU-readable copies of decode targets lie.
    enum class IntermediateMode : uint32_t {
        Shared = 0,  ///< in a pool of surfaces that all targets share
        PerUse = 1,  ///< in a surface for each target, which is released once the application has read it
        Kept = 2,    ///< in a surface for each target, which is kept for its next pictures
    };

    /// Steps of decoding that a setting can switch off, so that the time of the others can be measured: they
    /// then do nothing, and succeed. Other bits have no effect.
    enum TossPoint : uint32_t {
        kCreateSubmitter = 0x1,  ///< `DecodeSession::CreateSubmitter`
        kTeardown = 0x2,         ///< `DecodeSession::Destroy`
        kFinishPicture = 0x4,    ///< `DecodeSession::EndFrame`
        kExecute = 0x8,          ///< `DecodeSession::Execute`
        kExtension = 0x10,       ///< `DecodeSession::ReadStatus`
        kQuerySurface = 0x20,    ///< `DecodeSession::QuerySurfaceBusy`
        kSubmit = 0x40,          ///< messages are made, but no submitter gets them
        kSendCommands = 0x200,   ///< commands are written, but the engine doesn't get them
        kFeedback = 0x400,       ///< the engine's reports are dropped
    };
    bool Tosses(TossPoint point) const { return tossPoints & point; }

    /// Steps of `DecodeStatsWriter` that a setting can switch on: begin a picture's record when the picture
    /// is submitted, and complete the record when the engine reports on it. With the first one only, the file
    /// gets a few records when the stream ends, maybe of older pictures; with the second one only, none.
    enum StatisticsSwitch : uint32_t { kBeginsRecords = 1, kCompletesRecords = 2 };

    /// Returns the configuration of a new device: `start`, with what the GPU and the settings change.
    static DecodeConfig Load(const Settings& settings, const DecodeCaps& caps, const AdapterInfo& info,
                             DecodeConfig start);
    /// Changes the values that the settings set.
    void LoadSettings(const Settings& settings);

    uint32_t numInputBuffers = 32;  ///< the most pictures that a stream decodes at a time
    bool disableRenaming = false;   ///< use `DecodeBufferRing::Kind::RoundRobin`
    BufferType bitstreamBufferType = BufferType::Pool;
    bool useIntermediateBuffers = false;  ///< collect bitstreams in the CPU's memory first
    bool copiesWords = false;       ///< write to GPU memory in aligned words: see `DecodeFeature::WordCopies`
    bool opensStreamLater = false;  ///< open the engine's stream with the first picture
    IntermediateMode intermediateMode = IntermediateMode::Kept;
    uint32_t intermediateSurfaces = 16;  ///< in the pool of `IntermediateMode::Shared`
    bool copiesAtOnce = true;  ///< copy targets for the CPU as they are submitted, not when they are locked
    SharedWord tossPoints{};   ///< a union of `TossPoint`
    uint32_t statistics = 0;   ///< a union of `StatisticsSwitch`
    uint32_t performanceMode = 0;  ///< a number for the engine, with HEVC and `EngineCodec::NewH264`
};

/// Returns the heap for a surface with pictures. That is `heapType`, as the GPU's `DecodeHeaps` have it, but
/// protected pictures are in `HeapType::Video` on GPUs up to family 143.
HeapType PictureHeap(const AdapterInfo& info, HeapType heapType, bool isProtected);

}  // namespace mmd
