#pragma once

#include <cstdint>
#include <span>

#include "encode/framework/encode_stream.h"
#include "encode/framework/encode_submitter.h"
#include "encode/framework/engine_packets.h"
#include "encode/framework/job_handler.h"
#include "gpu/video_surface.h"

namespace mmd {

/// Encodes NV12 pictures on the decode engine, with nothing to choose but their size. The library only
/// reports when a picture is done: it never sees the coded data. `Open` and `Init` come first.
class SimpleEncoder {
public:
    static constexpr uint32_t kMostWidth = 1920, kMostHeight = 1080;

    explicit SimpleEncoder(GpuDevice& device);
    SimpleEncoder(const SimpleEncoder&) = delete;
    SimpleEncoder& operator=(const SimpleEncoder&) = delete;
    ~SimpleEncoder();

    Status Open();
    /// Tells the engine the size of the pictures. `NotSupported` if they are larger than the maximum.
    Status Init(uint32_t width, uint32_t height);
    /// Submits a picture. `pictures`: the one to encode, one that the engine writes, and the reference
    /// picture. `number` receives the picture's, for `Query`.
    Status Encode(std::span<VideoSurface* const, 3> pictures, uint64_t& number);
    /// `Ok` once the engine has encoded the picture, `Busy` until then, `Failed` if it got lost.
    Status Query(uint64_t number) const;

private:
    enum PacketType : uint32_t;

    std::span<uint32_t> Append(PacketType type);
    void Begin();
    void AppendFrame();
    void AppendPicture(PacketType type, VideoSurface& picture);
    void AppendInput(VideoSurface& picture);
    Status Submit(PacketType work, VideoSurface* input);

    GpuDevice& device_;
    EncodeStream stream_;
    EncodeSubmitter submitter_;
    uint32_t width_ = kMostWidth, height_ = kMostHeight;
    uint32_t nextNumber_ = 1;  ///< of the next picture
    /// The engine's own memory, and where it writes numbers of finished pictures; null before `Init`.
    OwnedSurface sessionBuffer_, sessionPicture_, status_;
    EnginePackets packets_;
    size_t frame_ = 0;  ///< word where the task's `kFrame` packet begins
};

/// Executes the commands of `EncoderInterface::Simple`, whose jobs are `SimpleEncoder`s.
class SimpleHandler final : public JobHandler<SimpleEncoder> {
public:
    explicit SimpleHandler(GpuDevice& device);

private:
    JobStatus Open(ClientRecord command, std::unique_ptr<SimpleEncoder>& encoder) override;
    JobStatus Run(JobCommand number, SimpleEncoder& encoder, ClientRecord command,
                  std::span<VideoSurface* const> surfaces) override;

    GpuDevice& device_;
};

}  // namespace mmd
