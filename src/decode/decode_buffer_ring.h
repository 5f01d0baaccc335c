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
    HeapType heap = HeapType::Visible;  ///< by default, video memory that the CPU can access
    CpuUse cpuUse = CpuUse::Writes;
    uint32_t flags = 0;  ///< further `SurfaceRequest::Flags`
};

/// Makes a buffer of at least `request.bytes`. If that fails, `buffer` is empty.
Status AllocateDecodeBuffer(const DecodeEnvironment& environment, const DecodeBufferRequest& request,
                            OwnedSurface& buffer);
/// Locks a buffer for the CPU, and waits for an earlier job of the engine that uses it. If that times out,
/// fails, but replaces `buffer` by a new one like `request`, so that the next call succeeds. While the engine
/// is known to hang, returns `Busy` instead of waiting.
Status LockDecodeBuffer(const DecodeEnvironment& environment, const DecodeBufferRequest& request,
                        OwnedSurface& buffer);
/// Returns the size of a buffer's memory, which may be larger than was requested.
uint32_t GetBufferBytes(VideoSurface& buffer);
/// Copies data into a locked buffer. Some GPUs' memory takes no writes wider than aligned 32-bit words.
void CopyToBuffer(const DecodeEnvironment& environment, std::byte* destination,
                  std::span<const std::byte> data);

/// GPU buffers of one size for the data of successive pictures. The CPU can write the next picture's data
/// while the engine still reads those of earlier ones. Each picture takes `Open`, the writes, and `Close`.
class DecodeBufferRing {
public:
    enum class Kind : uint8_t {
        Renamed,     ///< one buffer, for which the host provides other memory each time the CPU locks it
        RoundRobin,  ///< several buffers, used in turn: locking waits until the engine has read the old data
    };

    explicit DecodeBufferRing(const DecodeEnvironment& environment) : environment_(environment) {}
    DecodeBufferRing(DecodeBufferRing&&) = default;
    ~DecodeBufferRing() { Release(); }

    /// Makes the buffers: `count` distinct ones, or a renamed one. If `growable` is set, a buffer that turns
    /// out too small is replaced by a larger one; else data that don't fit are refused.
    Status Create(Kind kind, uint32_t count, const DecodeBufferRequest& request, bool growable = false);
    void Release();
    bool IsReady() const { return !buffers_.empty(); }

    /// Locks the next buffer, which becomes the present one. If the present one is still open, empties it.
    Status Open();
    // These write to the present buffer, and lock it if needed. If the data don't fit, they change nothing
    // and fail, unless the ring is growable.
    /// Replaces the contents.
    Status Write(std::span<const std::byte> data) { return WriteAt(0, data); }
    Status Append(std::span<const std::byte> data) { return WriteAt(used_, data); }
    /// Appends zeros until the contents have `bytes`.
    Status PadTo(uint32_t bytes);
    /// Unlocks the present buffer, so that the engine can use it.
    Status Close();

    /// Finds out whether another picture's data can be written now, without waiting for the engine.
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
    Status WriteAt(uint32_t offset, std::span<const std::byte> data);
    Status EnsureCapacity(uint64_t bytes, bool keepContents);
    Status Grow(uint32_t bytes, bool keepContents);

    DecodeEnvironment environment_;
    DecodeBufferRequest request_;
    Kind kind_ = Kind::Renamed;
    bool growable_ = false;
    bool open_ = false;                  ///< the CPU has locked the present buffer
    std::vector<OwnedSurface> buffers_;  ///< empty before `Create`
    size_t current_ = 0;                 ///< index of the present buffer
    uint32_t used_ = 0;                  ///< bytes written to it
    uint32_t capacity_ = 0;              ///< its size in bytes
};

}  // namespace mmd
