#pragma once

#include <atomic>
#include <cstdint>

namespace mmd {

class AdapterInfo;
class DecodeCaps;
class Settings;
enum class HeapType : uint32_t;

/// A word that a notice may change while other threads read it.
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

/// How a device's decoders and submitters work, as the settings have it.
struct DecodeConfig {
    /// What a bitstream, or an application's coefficients, are collected in.
    enum class BufferType : uint32_t { Ring = 0, OtherRing = 1, Pool = 2 };

    /// Where the copies of pictures lie that the CPU reads.
    enum class IntermediateMode : uint32_t {
        Shared = 0,  ///< in a pool of surfaces that all targets use in turn
        PerUse = 1,  ///< in a surface for each target, which goes with each use
        Kept = 2,    ///< in a surface for each target
    };

    /// Cuts of the pipeline, for tests: the step succeeds without doing its work.
    enum TossPoint : uint32_t {
        kCreateSubmitter = 0x1,
        kTeardown = 0x2,
        kFinishPicture = 0x4,
        kExecute = 0x8,
        kExtension = 0x10,
        kQuerySurface = 0x20,
        kSubmit = 0x40,
        kSendCommands = 0x200,
        kFeedback = 0x400,
    };
    bool Tosses(TossPoint point) const { return tossPoints & point; }

    /// Halves of the statistics on pictures. With the first alone, only those pictures have a record whose
    /// reports nobody has asked for by the decoder's end; with the second alone, none has.
    enum StatisticsSwitch : uint32_t { kBeginsRecords = 1, kCompletesRecords = 2 };

    /// What a device starts with.
    static DecodeConfig Load(const Settings& settings, const DecodeCaps& caps, const AdapterInfo& info,
                             DecodeConfig start);
    static DecodeConfig Load(const Settings& settings, const DecodeCaps& caps, const AdapterInfo& info);
    /// Replaces what the settings have a value for.
    void LoadSettings(const Settings& settings);

    uint32_t numInputBuffers = 32;
    bool disableRenaming = false;  ///< several buffers in place of one that the host renames
    BufferType bitstreamBufferType = BufferType::Pool;
    BufferType idctBufferType = BufferType::Pool;
    bool useIntermediateBuffers = false;  ///< collect the bitstream in the CPU's memory
    bool copiesWords = false;             ///< fill GPU memory with aligned words only
    bool delayedCreate = false;           ///< the engine hears of a stream with its first picture
    IntermediateMode intermediateMode = IntermediateMode::Kept;
    uint32_t intermediateSurfaces = 16;  ///< in the shared pool
    bool copiesAtOnce = true;            ///< each picture right after its submission, not when it is used
    SharedWord tossPoints{};
    uint32_t profiling = 0;
    uint32_t statistics = 0;  ///< a union of `StatisticsSwitch`
    uint32_t performanceMode = 0;
};

/// Where a decoder's pictures lie for which `heapType` is the GPU's choice. Older GPUs have protected ones
/// apart.
HeapType PictureHeap(const AdapterInfo& info, HeapType heapType, bool isProtected);

}  // namespace mmd
