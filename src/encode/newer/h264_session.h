#pragma once

#include <cstdint>
#include <optional>
#include <variant>

#include "encode/newer/encode_session.h"
#include "encode/newer/pictures/h264_headers.h"
#include "encode/newer/pictures/h264_references.h"
#include "encode/newer/settings/h264_properties.h"

namespace mmd {

/// A session that encodes H.264 on the newer encode engines: frames or, if the application wants it, fields.
class H264Session final : public EncodeSession {
public:
    H264Session(GpuDevice& device, const EngineInstance& engine);

    std::optional<NalUnit> ParameterSet(HeaderUnit unit) override;

private:
    using enum H264Property::Id;
    using References = std::variant<H264Frames, H264Fields>;

    static InterfaceProperties InterfaceFor(GpuDevice& device, const EngineInstance& engine);

    uint32_t PicturesPerSurface() const override { return Properties().Value(kFieldCoding) != 0 ? 2 : 1; }
    Status BeginStream() override;
    void WriteConfiguration(PacketBuilder& packets) override;
    void WriteHeaders(EncodeTask& task) override;
    void WriteTuning(PacketBuilder& packets, const PropertyReader& read) override;
    void WritePicture(EncodeTask& task) override;
    void KeepState() override;
    void RestoreState() override { state_ = savedState_; }
    void RestartStream() override;

    FrameSize SizeWithSettings() const;
    H264ParameterSets Sets() const;
    uint32_t LevelOfStream() const;
    uint32_t ReferenceFrames() const;
    H264ReferenceSettings ReferenceSettings() const;
    H264PictureRequest Request() const;
    Status CreatePool(uint32_t pictures);
    bool NeedsParameterSets() const;
    bool RenewSequenceSet();
    void WriteUnits(EncodeTask& task, bool withParameterSets);
    void WriteSliceHeader(PacketBuilder& packets);

    /// What changes from picture to picture, and is restored if one is refused.
    struct State {
        std::optional<References> references;
        H264ParameterSets sets;  ///< what the stream has signalled last
        NalUnit sequenceSet;
    };
    State state_, savedState_;
    NalUnit pictureSet_;
    uint32_t repeatMode_ = 0;  ///< when SPS and PPS are repeated: `kHeaderRepeatMode`
    H264Picture picture_;      ///< the one that is being written
};

}  // namespace mmd
