#pragma once

#include "encode/first/engine/playback.h"
#include "encode/first/session.h"

namespace mmd::first {

/// Plays a recording: each picture that the application gives has the next recorded one coded in its place.
class PlaybackSession final : public Session {
public:
    PlaybackSession(GpuDevice& device, std::function<void()> onPicture);
    ~PlaybackSession() override;

    Status Init() override;
    /// The recording goes on, with the next stream that it has.
    Status ReInitialize(const Request& request) override;
    Status SetParams(EncodeParams) override { return Status::Ok; }
    Status Encode(const Picture& picture, uint32_t& frameId) override;

private:
    bool Validate() const;
    Status Begin();
    Status PlayPackage(uint32_t& frameId);

    Playback playback_;
};

}  // namespace mmd::first
