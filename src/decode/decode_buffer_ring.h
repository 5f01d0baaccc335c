#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "decode/decode_environment.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// How to make a buffer for the engine.
struct DecodeBufferRequest {
    uint32_t bytes = 0;
    HeapType heap = HeapType::Visible;
    CpuUse cpuUse = CpuUse::Writes;
    uint32_t flags = 0;  ///< further `SurfaceRequest::Flags`
};

/// Makes a buffer of at least `request.bytes`. If that fails, `buffer` is empty.
Status AllocateDecodeBuffer(const DecodeEnvironment& environment, const DecodeBufferRequest& request,
                            OwnedSurface& buffer);
/// Locks a buffer for the CPU, and waits for an earlier job of the engine that uses it. If the engine hangs,
/// fails, but replaces `buffer` by a new one like `request`, so that the next call succeeds.
Status LockDecodeBuffer(const DecodeEnvironment& environment, const DecodeBufferRequest& request,
                        OwnedSurface& buffer);
/// Returns the size of a buffer's memory, which may be larger than was requested.
uint32_t GetBufferBytes(VideoSurface& buffer);
/// Copies data into a locked buffer. Some GPUs' memory takes nothing but aligned 32-bit words.
void CopyToBuffer(const DecodeEnvironment& environment, std::byte* destination,
                  std::span<const std::byte> data);

/// GPU buffers of one size, one for each of the last pictures, so that the CPU can write the next picture's
/// data while the engine still reads those of the last ones. Usually it is a single buffer, for which the
/// host provides other memory each time it is locked. For each picture: `Open`, the writes, `Close`.
class DecodeBufferRing {
public:
    enum class Kind : uint8_t {
        Renamed,   ///< one buffer, locked with `VideoSurface::kDiscard`: the host provides memory
        Distinct,  ///< several buffers, which are used in turn
    };

    explicit DecodeBufferRing(const DecodeEnvironment& environment) : environment_(environment) {}
    DecodeBufferRing(DecodeBufferRing&&) = default;
    ~DecodeBufferRing() { Release(); }

    /// Makes the buffers: `count` distinct ones, or a renamed one. If `growable` is set, a buffer that turns
    /// out too small is replaced by a larger one; else data that don't fit are refused.
    Status Create(Kind kind, uint32_t count, const DecodeBufferRequest& request, bool growable = false);
    void Release();
    bool IsReady() const { return !buffers_.empty(); }

    /// Locks the next buffer as the present one, which may wait for the engine, or empties a still open one.
    Status Open();
    // These write to the present buffer, and open it if needed. Without space they fail and change nothing.
    /// Replaces the contents.
    Status Write(std::span<const std::byte> data);
    Status Append(std::span<const std::byte> data);
    /// Appends zeros until the contents have `bytes`.
    Status PadTo(uint32_t bytes);
    /// Unlocks the present buffer, so that the engine can use it.
    Status Close();

    /// Finds out whether `Open` would get the next buffer without waiting for the engine.
    Status IsNextFree(bool& isFree);

    /// Returns what was written since `Open`. Slow to read, as it is GPU memory.
    std::span<const std::byte> Contents() const { return {Data(), used_}; }
    VideoSurface* Current() const { return IsReady() ? buffers_[current_].get() : nullptr; }
    bool IsOpen() const { return open_; }
    uint32_t Used() const { return used_; }
    uint32_t Capacity() const { return capacity_; }

private:
    Status Lock();
    std::byte* Data() const;
    Status EnsureCapacity(uint64_t bytes, bool keepContents);
    Status Grow(uint32_t bytes, bool keepContents);

    DecodeEnvironment environment_;
    DecodeBufferRequest request_;
    Kind kind_ = Kind::Renamed;
    bool growable_ = false;
    bool open_ = false;                  ///< the present buffer is locked
    std::vector<OwnedSurface> buffers_;  ///< empty before `Create`
    size_t current_ = 0;                 ///< index of the present buffer
    uint32_t used_ = 0;                  ///< bytes written to it
    uint32_t capacity_ = 0;              ///< its size in bytes
};

}  // namespace mmd
