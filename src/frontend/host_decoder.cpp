/*
 * Runs the life of an application's decoder, from the test for refusal through start and status
 * queries to release. `StartDecoder` opens the device at the capability manager before it creates
 * the stream, and `ReleaseDecoder` ends the stream before it closes the device. A start that fails
 * after the opening leaves `decoder_` set, so that release, which the destructor also calls, can
 * undo it. Meanwhile the listener passes notices about decoding work from the registry to the
 * device.
 */
#include "frontend/host_decoder.h"

#include "capability/quality_manager.h"
#include "decode/codecs/codec_profiles.h"
#include "decode/decode_caps.h"
#include "frontend/decode_device.h"
#include "frontend/host_result.h"
#include "gpu/blit_module.h"
#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/object_registry.h"
#include "services/settings.h"
#include "services/traced.h"

namespace mmd {
namespace {

constexpr uint64_t kStandardDefinition = 768 * 576;  // pixels

}  // namespace

HostDecoder::HostDecoder(GpuDevice& device, std::span<const NoticeRule> notices)
    : device_(device), listener_(device, notices) {}

HostDecoder::~HostDecoder() { ReleaseDecoder(); }

HostDecoder::Listener::Listener(GpuDevice& device, std::span<const NoticeRule> notices)
    : device_(device), notices_(notices) {
    ObjectRegistry* const registry = ObjectRegistry::Get();
    for (const NoticeRule& notice : notices_) {
        if (registry && HearsOf(notice)) registry->Register(this, &device_, notice.kind);
    }
}

HostDecoder::Listener::~Listener() {
    ObjectRegistry* const registry = ObjectRegistry::Get();
    for (const NoticeRule& notice : notices_) {
        // Repeats the constructor's test, so it undoes just the registrations made there, provided
        // that the settings still have the same values.
        if (registry && HearsOf(notice)) registry->Unregister(this, &device_, notice.kind);
    }
}

bool HostDecoder::Listener::HearsOf(const NoticeRule& notice) const {
    const Settings& settings = SettingsOf(device_);
    return settings.IsOn(Setting::EnableEventDispatcher) && settings.IsOn(notice.setting);
}

// The end of work can reach a device more than once, as `ExclusiveWork` also tells it directly, so
// `OnWorkNotice` must bear repeats.
void HostDecoder::Listener::OnRegistryNotification(RegistryNotice& notice) {
    const bool isDecoding = notice.kind == NoticeKind::DecodeDevice || notice.kind == NoticeKind::Decoding;
    if (isDecoding && notice.device) notice.device->OnWorkNotice(notice);
}

bool HostDecoder::IsRefused(const DecodeStreamInfo& info) const {
    const DecodeCaps& caps = DecodeCapsOf(device_);
    if (!caps.Has(DecodeFeature::SkipsDriverQuery) && ForbidsDecoding(device_)) return true;
    constexpr uint64_t kHighDefinition = 1920 * 1088;
    const uint64_t pixels = uint64_t{info.width} * info.height;
    // A setting can limit MPEG-2 to standard definition. It refuses HD, but nothing larger.
    const bool isMpeg2 = info.codec == CodecFlag::Mpeg2 || info.codec == CodecFlag::Mpeg2Idct;
    // With the limit on, 720 x 576 (414,720 pixels) passes, while 1280 x 720 (921,600) and 1920 x
    // 1088 itself are refused.
    return isMpeg2 && caps.GetForceMpeg2SdOnly() && pixels > kStandardDefinition && pixels <= kHighDefinition;
}

uint32_t HostDecoder::StartDecoder(const Guid& profile, const DecodeStreamInfo& info, bool hasThread,
                                   uint32_t failure) {
    const DecodeEnvironment environment{device_, DecodeCapsOf(device_), device_.GetDecodeConfig()};
    std::unique_ptr<DecodeDevice> decoder;
    if (hasThread) {
        decoder = std::make_unique<ThreadedDecodeDevice>(environment);
    } else {
        decoder = std::make_unique<DecodeDevice>(environment);
    }
    // Tell the capability manager first, for the decoder's clocks. Its refusal has a code of its own.
    const bool aboveSd = uint64_t{info.width} * info.height > kStandardDefinition;
    if (QualityOf(device_).OpenDevice(device_, aboveSd) != Status::Ok)
        return TraceRefusal(TraceCategory::Decoding, host_result::kFailed);

    // Stored only now, because `ReleaseDecoder` goes by `decoder_` and would otherwise close a
    // device that was never opened.
    decoder_ = std::move(decoder);
    // With a thread, success can come before the codec decoder exists; if its creation fails,
    // later calls of `Session` try again.
    if (decoder_->Create(info) != Status::Ok) return TraceRefusal(TraceCategory::Decoding, failure);
    // `DecodeSession` marks all decoded pictures, but this profile asks for the mark once more.
    if (profile == profile::kH264Vendor && decoder_->SetMarkDecoded(true) != Status::Ok) return failure;
    decoder_->SetHostNotify(true);
    codec_ = info.codec;
    profile_ = profile;
    return host_result::kOk;
}

void HostDecoder::ReleaseDecoder() {
    if (!decoder_) return;
    // Needed before the reset, as the destructor of `DecodeDevice` doesn't call `Destroy` itself.
    decoder_->Destroy();
    decoder_.reset();
    QualityManager& manager = QualityOf(device_);
    manager.CloseDevice(device_);
    manager.SendQueuedPowerRequests(device_);
}

// Can block while a thread still creates the codec decoder, because `Session` waits for it.
uint32_t HostDecoder::GetFrameCount() const { return decoder_ ? decoder_->Session().GetPictureNumber() : 0; }

Status HostDecoder::FillBlack(VideoSurface& target) const {
    target.NoteTargetUse();  // the target no longer counts as new
    const Status status = FillSurface(target, target.GetClearValue());
    // Submits even if the fill failed; the returned status is the fill's alone.
    device_.MainWriter()->SubmitCommitted();
    return status;
}

bool HostDecoder::ReportStatus(std::span<std::byte> out, uint32_t others) {
    using enum CodecFlag;
    constexpr uint32_t kReporting =
        CodecSet(H264, Vc1, Mpeg4Vendor, H264View, H264Stereo, Hevc, HevcMain10, Vp9, Vp9Profile2, Av1);
    // `others` adds codecs for one call: MPEG-2 reports only if its bit is set there. The codec is
    // tested first, so other streams never wait in `Session`.
    return decoder_ && CodecSet(codec_) & (kReporting | others) &&
           decoder_->Session().ReadStatus(out) == Status::Ok;
}

}  // namespace mmd
