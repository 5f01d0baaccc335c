#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "frontend/compressed_buffers.h"
#include "gpu/codec_flag.h"
#include "mmd/guid.h"
#include "module/hosted_object.h"
#include "module/tracked_object.h"
#include "services/status.h"

namespace mmd {

class DecodeDevice;
class GpuDevice;
class VideoSurface;
enum class Setting : uint32_t;
struct DecodeStreamInfo;

/// An application's decoder with its stream: what both hosts' decoders share.
class HostDecoder : public HostedObject {
public:
    /// A kind of notice that a decoder hears of while a setting wants it.
    struct NoticeRule {
        Setting setting;
        NoticeKind kind;
    };

    ~HostDecoder() override;

    GpuDevice& Device() const { return device_; }
    bool HasWorker() const override { return true; }

    /// Ends the stream, after which nothing can be decoded.
    void ReleaseDecoder();

    // For those who got hold of it through an extension.
    const Guid& GetGuid() const { return profile_; }
    CodecFlag GetId() const { return codec_; }
    uint32_t GetFrameCount() const;

protected:
    /// The list stays where it is.
    HostDecoder(GpuDevice& device, std::span<const NoticeRule> notices);

    /// The kernel-mode driver forbids decoders, or pictures of this size.
    bool IsRefused(const DecodeStreamInfo& info) const;
    /// 0, or `failure` when the engine won't have the stream. With `hasThread` the decoder is made on a
    /// thread of its own.
    uint32_t StartDecoder(const Guid& profile, const DecodeStreamInfo& info, bool hasThread,
                          uint32_t failure);
    /// Makes a surface what applications see of it before its first picture is complete.
    Status FillBlack(VideoSurface& target) const;
    /// Fills `out` with what the engine says of the last pictures. False for codecs without such reports;
    /// `others` adds those that only one of the hosts asks for.
    bool ReportStatus(std::span<std::byte> out, uint32_t others = 0);

    GpuDevice& device_;
    std::unique_ptr<DecodeDevice> decoder_;
    CodecFlag codec_ = CodecFlag::None;
    Guid profile_;
    CompressedBuffers buffers_;

private:
    /// Hears of other decoders, on their threads, so it is complete while it listens.
    class Listener final : public TrackedObject {
    public:
        Listener(GpuDevice& device, std::span<const NoticeRule> notices);
        ~Listener() override;

        void OnRegistryNotification(RegistryNotice& notice) override;

    private:
        bool HearsOf(const NoticeRule& notice) const;

        GpuDevice& device_;
        const std::span<const NoticeRule> notices_;
    };

    const Listener listener_;
};

}  // namespace mmd
