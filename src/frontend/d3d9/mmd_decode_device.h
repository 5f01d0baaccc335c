#pragma once

#include <cstdint>
#include <memory>

#include "decode/codec_flag.h"
#include "frontend/d3d9/compressed_buffers.h"
#include "mmd/decode_records.h"
#include "module/hosted_object.h"
#include "module/tracked_object.h"

namespace mmd {

class Dx9VideoSurface;
class DecodeDevice;
class DecodeSession;
class MmdDx9Device;
struct DecodeStreamInfo;

/// What the host calls a decode device: an application's decoder with its stream. All operations answer 0 or
/// one of the host's error codes.
class MmdDecodeDevice final : public TrackedObject, public HostedObject {
public:
    explicit MmdDecodeDevice(MmdDx9Device& device);
    ~MmdDecodeDevice() override;

    MmdDx9Device& Device() const { return device_; }

    /// Succeeds without a decoder for codecs that the adapter doesn't have; the application then learns it
    /// from its first picture.
    uint32_t CreateDecoder(const HostDecodeDeviceRequest& request);
    void ReleaseDecoder();

    uint32_t SetRenderTarget(const HostDecodeTarget& request);
    uint32_t BeginFrame(const HostDecodeFrame& request);
    uint32_t Execute(const HostDecodeBuffers& request);
    uint32_t EndFrame(const HostDecodeFrame& request);
    uint32_t ExtensionExecute(const HostDecodeExtension& request);

    // For those who got hold of it through an extension.
    const Guid& GetGuid() const { return profile_; }
    CodecFlag GetId() const { return codec_; }
    uint32_t GetFrameCount() const;

    void OnRegistryNotification(RegistryNotice& notice) override;

private:
    uint32_t StartDecoder(const Guid& profile, const DecodeStreamInfo& info);
    bool IsRefused(const DecodeStreamInfo& info) const;
    bool HearsNotices() const;
    uint32_t FillBlack(Dx9VideoSurface& target) const;
    /// What the engine could not write into the target itself.
    uint32_t ConvertOutput(DecodeSession& session) const;

    uint32_t ReportStatus(const HostPrivateData& output);
    uint32_t ConfigureAuxiliaryOutput(const HostPrivateData& input, const HostPrivateData& output);

    MmdDx9Device& device_;
    std::unique_ptr<DecodeDevice> decoder_;
    CodecFlag codec_ = CodecFlag::None;
    Guid profile_;
    CompressedBuffers buffers_;
};

}  // namespace mmd
