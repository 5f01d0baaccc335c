#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "decode/decode_environment.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How a buffer for the engine is asked for.
struct DecodeBufferRequest {
    uint32_t bytes = 0;
    HeapType heap = HeapType::Visible;
    CpuUse cpuUse = CpuUse::Writes;
    uint32_t flags = 0;  ///< further `SurfaceRequest::Flags`
};

/// A failure leaves `buffer` empty.
Status AllocateDecodeBuffer(const DecodeEnvironment& environment, const DecodeBufferRequest& request,
                            OwnedSurface& buffer);
/// Locks a buffer that the engine has got with an earlier job, and waits for that. An engine that hangs keeps
/// it: who has waited in vain gets another one for his next job.
Status LockDecodeBuffer(const DecodeEnvironment& environment, const DecodeBufferRequest& request,
                        OwnedSurface& buffer);
/// The bytes that a buffer really has.
uint32_t GetBufferBytes(VideoSurface& buffer);
/// Writes into a locked buffer the way its memory needs it.
void CopyToBuffer(const DecodeEnvironment& environment, std::byte* destination,
                  std::span<const std::byte> data);

/// GPU buffers of one size that take turns, so that the next picture's data can be written while the engine
/// still reads the last one's. Usually it is a single buffer, behind which the host puts fresh memory each
/// time. The present buffer is written between `Open` and `Close`.
class DecodeBufferRing {
public:
    enum class Kind : uint8_t {
        Renamed,   ///< one buffer, locked with the old contents given up
        Distinct,  ///< as many buffers as asked for
    };

    explicit DecodeBufferRing(const DecodeEnvironment& environment) : environment_(environment) {}
    DecodeBufferRing(DecodeBufferRing&&) = default;
    ~DecodeBufferRing() { Release(); }

    /// `count` matters for distinct buffers only. A growable ring replaces a buffer that turns out too small.
    Status Create(Kind kind, uint32_t count, const DecodeBufferRequest& request, bool growable = false);
    void Release();
    bool IsReady() const { return !buffers_.empty(); }

    /// Moves on to the next buffer, or empties the present one if it was never closed.
    Status Open();
    /// The three open the ring's present buffer themselves if need be. What doesn't fit fails and changes
    /// nothing.
    Status Write(std::span<const std::byte> data);
    Status Append(std::span<const std::byte> data);
    /// Fills up with zeros.
    Status PadTo(uint32_t bytes);
    /// Hands the present buffer over to the engine.
    Status Close();

    /// Whether the buffer after the present one could be written without waiting for the engine.
    Status IsNextFree(bool& isFree);

    /// What was written since the last opening. Slow to read.
    std::span<const std::byte> Contents() const { return {Data(), used_}; }
    VideoSurface* Current() const { return IsReady() ? buffers_[current_].get() : nullptr; }
    bool IsOpen() const { return open_; }
    uint32_t Used() const { return used_; }
    uint32_t Capacity() const { return capacity_; }

private:
    Status Lock();
    std::byte* Data() const;
    Status MakeRoom(uint64_t bytes, bool keepContents);
    Status Grow(uint32_t bytes, bool keepContents);

    DecodeEnvironment environment_;
    DecodeBufferRequest request_;
    Kind kind_ = Kind::Renamed;
    bool growable_ = false;
    bool open_ = false;
    std::vector<OwnedSurface> buffers_;
    size_t current_ = 0;
    uint32_t used_ = 0;
    uint32_t capacity_ = 0;
};

}  // namespace mmd
