#pragma once

#include <cstdint>
#include <optional>

#include "decode/decode_session.h"
#include "gpu/decode_stream_info.h"
#include "services/thread.h"

namespace mmd {

class DriverEscapes;

/// The front ends' way to a decode session. This one makes the session's decoder at once.
class DecodeDevice {
public:
    explicit DecodeDevice(const DecodeEnvironment& environment,
                          DecodeSession::FindDecoder findDecoder = FindDecoderCreator)
        : environment_(environment), session_(environment, findDecoder) {}
    virtual ~DecodeDevice() = default;

    /// Only once, until `Destroy`.
    virtual Status Create(const DecodeStreamInfo& info);
    virtual void Destroy() { session_.Destroy(); }
    /// The session, as soon as its decoder is there or it is clear that there will be none.
    virtual DecodeSession& Session() { return session_; }

    // These needn't wait for the decoder.
    virtual Status SetMarkDecoded(bool mark) { return session_.SetMarkDecoded(mark); }
    virtual Status SetHostNotify(bool notify) { return session_.SetHostNotify(notify); }

    virtual Status EndFrame() { return session_.EndFrame(); }

protected:
    Status CreateCodecDecoder(const DecodeStreamInfo& info, bool delayedStart = false);

    const DecodeEnvironment environment_;
    DecodeSession session_;
};

/// Makes the decoder on a thread of its own, so that the host's application doesn't wait for it. Until
/// somebody asks for the session, it is that thread's.
class ThreadedDecodeDevice final : public DecodeDevice {
public:
    using DecodeDevice::DecodeDevice;

    Status Create(const DecodeStreamInfo& info) override;
    void Destroy() override;
    /// Where the thread couldn't make the decoder, each call tries again until there is one.
    DecodeSession& Session() override;

    Status SetMarkDecoded(bool mark) override;
    Status SetHostNotify(bool notify) override;

    /// A stream's first pictures are complete when it returns; how many, the GPU decides. It doesn't wait for
    /// those that are yet to be converted where the host refuses to lock them.
    Status EndFrame() override;

private:
    void WaitForOutput();

    DecodeStreamInfo info_;
    bool isPromised_ = false;  ///< the application believes in a decoder that nobody has seen yet
    bool isCreating_ = false;
    std::optional<bool> marksDecoded_;  ///< for the session, once it is back
    std::optional<bool> notifiesHost_;
    uint32_t framesAwaited_ = 0;
    Thread worker_;  // the last member: its end comes before theirs
};

/// Whether the kernel-mode driver forbids decoders on its device.
bool ForbidsDecoding(DriverEscapes& driver);

}  // namespace mmd
