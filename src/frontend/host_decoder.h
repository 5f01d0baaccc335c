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

/// An application's decoder, with its stream: what the decoders of both front ends share. Derived classes
/// translate the host's calls.
class HostDecoder : public HostedObject {
public:
    /// A kind of `ExclusiveWork` of which decoders are notified if a setting is on.
    struct NoticeRule {
        Setting setting;
        NoticeKind kind;
    };

    ~HostDecoder() override;

    GpuDevice& Device() const { return device_; }
    /// A thread may still be creating the decoder, so a device that ends destroys this object before others.
    bool MustEndFirst() const override { return true; }

    /// Ends the stream. Nothing can be decoded afterwards.
    void ReleaseDecoder();

    // Profile, codec and number of decoded pictures. Only tests ask for them so far.
    const Guid& GetGuid() const { return profile_; }
    CodecFlag GetId() const { return codec_; }
    uint32_t GetFrameCount() const;

protected:
    /// `notices` must outlive the decoder.
    HostDecoder(GpuDevice& device, std::span<const NoticeRule> notices);

    /// Whether the kernel-mode driver forbids decoding, or a setting forbids MPEG-2 of this size.
    bool IsRefused(const DecodeStreamInfo& info) const;
    /// Starts the stream. Returns 0, `kFailed` if the capability manager refuses it, or `failure` if the
    /// engine does. `hasThread`: a thread of its own creates the codec decoder.
    uint32_t StartDecoder(const Guid& profile, const DecodeStreamInfo& info, bool hasThread,
                          uint32_t failure);
    /// Fills a new target, so that an application that shows it too early sees black.
    Status FillBlack(VideoSurface& target) const;
    /// Fills `out` with the engine's reports on the last pictures, then zeros. Returns false without a
    /// decoder, if the codec has no reports, or if too many were wrong. `others`: a `CodecSet` of codecs that
    /// report to this host, but not to the other one.
    bool ReportStatus(std::span<std::byte> out, uint32_t others = 0);

    GpuDevice& device_;
    std::unique_ptr<DecodeDevice> decoder_;  ///< null before `StartDecoder`, and if the GPU lacks the codec
    CodecFlag codec_ = CodecFlag::None;
    Guid profile_;
    CompressedBuffers buffers_;

private:
    /// Keeps the device's events for decoding up to date (see `ExclusiveWork`). It is a member, not a base
    /// class: notices come on other threads, and a base class could get one before the decoder is complete.
    class Listener final : public TrackedObject {
    public:
        Listener(GpuDevice& device, std::span<const NoticeRule> notices);
        ~Listener() override;

        void OnRegistryNotification(RegistryNotice& notice) override;

    private:
        /// Whether the settings want notices of this kind.
        bool HearsOf(const NoticeRule& notice) const;

        GpuDevice& device_;
        const std::span<const NoticeRule> notices_;
    };

    const Listener listener_;
};

}  // namespace mmd
