#pragma once

#include <cstdint>
#include <span>

#include "encode/framework/encode_stream.h"
#include "encode/framework/encode_submitter.h"
#include "encode/framework/engine_packets.h"
#include "gpu/video_surface.h"

namespace mmd {

/// Codes pictures on the decode engine without anything to choose but their size.
class SimpleEncoder {
public:
    static constexpr uint32_t kMostWidth = 1920, kMostHeight = 1080;

    explicit SimpleEncoder(GpuDevice& device);
    SimpleEncoder(const SimpleEncoder&) = delete;
    SimpleEncoder& operator=(const SimpleEncoder&) = delete;
    ~SimpleEncoder();

    Status Open();
    /// `NotSupported` for pictures that are too large.
    Status Init(uint32_t width, uint32_t height);
    /// Takes the picture, one that the engine writes, and one that it compares with.
    Status Encode(std::span<VideoSurface* const, 3> pictures, uint64_t& number);
    /// `Busy` while the engine is at it.
    Status Query(uint64_t number) const;

private:
    enum PacketType : uint32_t;

    /// The payload of a new packet.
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
    uint32_t nextNumber_ = 1;
    OwnedSurface sessionBuffer_, sessionPicture_, status_;
    EnginePackets packets_;
    size_t frame_ = 0;  ///< where its packet stands
};

}  // namespace mmd
