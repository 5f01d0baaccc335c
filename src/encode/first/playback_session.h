#pragma once

#include "encode/first/engine/playback.h"
#include "encode/first/session.h"

namespace mmd::first {

/// A session that submits recorded packets, for debugging the engine: for each picture of the application's,
/// the next recorded picture is encoded instead. The recorded packets of a task are called a package.
class PlaybackSession final : public Session {
public:
    PlaybackSession(GpuDevice& device, std::function<void()> onPicture);
    ~PlaybackSession() override;

    Status Init() override;
    /// The recording continues, with its next stream.
    Status ReInitialize(const StreamRequest& request) override;
    Status SetParams(EncodeParams) override { return Status::Ok; }
    Status Encode(const PictureToEncode& picture, uint32_t& frameId) override;

private:
    bool Validate() const;
    Status Begin();
    Status PlayPackage(uint32_t& frameId);

    Playback playback_;
};

}  // namespace mmd::first
