#pragma once

#include <cstdint>
#include <optional>

#include "decode/decode_session.h"
#include "gpu/decode_stream_info.h"
#include "services/thread.h"

namespace mmd {

class DriverEscapes;

/// Creates and ends the stream of an application's decoder (`HostDecoder`). The stream is a `DecodeSession`,
/// which has a decoder for the codec. This class creates the codec decoder at once, `ThreadedDecodeDevice` on
/// a thread.
class DecodeDevice {
public:
    explicit DecodeDevice(const DecodeEnvironment& environment,
                          DecodeSession::FindDecoder findDecoder = FindDecoderCreator)
        : environment_(environment), session_(environment, findDecoder) {}
    virtual ~DecodeDevice() = default;

    /// Starts a stream. Must be called only once before `Destroy`.
    virtual Status Create(const DecodeStreamInfo& info);
    virtual void Destroy() { session_.Destroy(); }
    /// Returns the session. Waits until its codec decoder exists, or it is certain that there will be none.
    virtual DecodeSession& Session() { return session_; }

    // Options of the session. They don't wait for the codec decoder.
    /// Whether targets are marked as decoded video.
    virtual Status SetMarkDecoded(bool mark) { return session_.SetMarkDecoded(mark); }
    /// Whether the host is told when a target was written.
    virtual Status SetHostNotify(bool notify) { return session_.SetHostNotify(notify); }

    virtual Status EndFrame() { return session_.EndFrame(); }

protected:
    /// `opensStreamLater`: the engine gets the decoder's first message only with the first picture.
    Status CreateCodecDecoder(const DecodeStreamInfo& info, bool opensStreamLater = false);

    const DecodeEnvironment environment_;
    DecodeSession session_;
};

/// Creates the codec decoder on a thread of its own, so that the application needn't wait for it. Until
/// `Session` is called, only that thread uses the session.
class ThreadedDecodeDevice final : public DecodeDevice {
public:
    using DecodeDevice::DecodeDevice;

    Status Create(const DecodeStreamInfo& info) override;
    void Destroy() override;
    /// If the thread couldn't create the decoder, each call tries again until it succeeds.
    DecodeSession& Session() override;

    Status SetMarkDecoded(bool mark) override;
    Status SetHostNotify(bool notify) override;

    /// Also waits for the GPU after each of a stream's first pictures, on some GPUs 600.
    Status EndFrame() override;

private:
    /// Doesn't wait for pictures that the CPU can't lock. The GPU itself waits before it works on them.
    void WaitForOutput();

    DecodeStreamInfo info_;
    /// `Create` has reported success, but the codec decoder doesn't exist yet, or isn't known to.
    bool isPromised_ = false;
    bool isCreating_ = false;  ///< the thread may still run
    // Options that were set while the thread created the decoder: `Session` applies them. Empty: not set.
    std::optional<bool> marksDecoded_;
    std::optional<bool> notifiesHost_;
    uint32_t framesAwaited_ = 0;  ///< first pictures after which `EndFrame` has waited
    Thread worker_;               // the last member: its end comes before theirs
};

/// Whether the kernel-mode driver forbids decoding on its device.
bool ForbidsDecoding(DriverEscapes& driver);

}  // namespace mmd
