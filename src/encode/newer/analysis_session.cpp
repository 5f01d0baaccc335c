#include "encode/newer/analysis_session.h"

#include <algorithm>
#include <mutex>

#include "encode/framework/picture_planes.h"
#include "encode/framework/undo.h"
#include "encode/newer/settings/analysis_properties.h"
#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr SurfaceRequest kOwnMemory{.heapType = HeapType::Visible};
constexpr SurfaceRequest kCodedMemory{.heapType = HeapType::Cached, .cpuUse = CpuUse::Writes};
constexpr uint32_t kColumnStep = 64, kRowStep = 16;  // the engine rounds the size up to multiples of these

/// Whether the engine can analyse pictures with that swizzle mode. It can encode pictures with more modes.
bool IsReadable(uint32_t swizzleMode) {
    // The hardware's numbers. The last three modes have blocks of pixels in standard order.
    enum : uint32_t { kLinear = 0, kBlocksOf256Bytes = 1, kBlocksOf4KiB = 5, kBlocksOf64KiB = 9 };
    constexpr std::array<uint32_t, 4> kReadable{kLinear, kBlocksOf256Bytes, kBlocksOf4KiB, kBlocksOf64KiB};
    const bool hasNone = swizzleMode >= kNoSwizzleMode;  // on GPUs without swizzle modes
    return hasNone || std::ranges::find(kReadable, swizzleMode) != kReadable.end();
}

/// Bytes of a picture in NV12.
uint32_t PictureBytesOf(const FrameSize& size) { return size.width * size.height * 3 / 2; }

}  // namespace

AnalysisSession::AnalysisSession(GpuDevice& device, const EngineInstance& engine)
    : PropertySession(AnalysisProperty::kDescription),
      device_(device),
      engine_(engine),
      stream_(device, engine.kind),
      submitter_(device, engine.kind),
      packets_(PacketDialect::Of(engine.packets)) {
    // Read all tuning properties once. That registers them: when the application changes one, the engine gets
    // the tuning, and from then on with each start. Until then it uses its defaults. What this writes into
    // `packets_` is dropped when the first task begins.
    WriteTuning(PropertyReader(Properties(), ConfigPart::Tuning));
    RestoreDefaults();
}

bool AnalysisSession::CodesHevc() const {
    return Properties().Value(AnalysisProperty::kStandard) == AnalysisProperty::kHevc;
}

FrameSize AnalysisSession::SizeOfPictures() const {
    FrameSize size = FrameSize::Of(Properties().Value(AnalysisProperty::kWidth),
                                   Properties().Value(AnalysisProperty::kHeight), kColumnStep, kRowStep);
    size.codesHevc = CodesHevc();
    return size;
}

/// Has the next task send the packet that selects the engine's defaults (`ConfigPart::Preset`), and no tuning
/// until the application changes a tuning property.
void AnalysisSession::RestoreDefaults() {
    Properties().Sent().MarkReplaced(ConfigPart::Tuning);
    Properties().Sent().MarkDue(ConfigPart::Preset);
}

/// Creates the engine's own memory: for its state, for coded pictures, and for one reconstructed picture.
Status AnalysisSession::CreateBuffers() {
    constexpr uint64_t kStep = FrameSize::kPitchStep;
    const auto& config = device_.Get<EncodeConfig>();
    const FrameSize size = SizeOfPictures();
    pictureBytes_ = config.MaxPictureBytes(PictureBytesOf(size));
    const uint32_t codedPictures = config.outputBufferPictures;
    outputBytes_ = pictureBytes_ * codedPictures;
    const uint64_t lumaBytes = AlignUp(uint64_t{size.Pitch()} * size.height, kStep);

    Status status = CreateEngineBuffer(device_, sessionBuffer_, kSessionBufferBytes, kOwnMemory);
    // The engine also writes coded pictures, which nothing reads: the CPU never locks their buffer.
    if (status == Status::Ok) status = CreateEngineBuffer(device_, codedBuffer_, outputBytes_, kCodedMemory);
    if (status != Status::Ok) return status;
    return CreateEngineBuffer(device_, references_, lumaBytes + AlignUp(lumaBytes / 2, kStep), kOwnMemory);
}

/// Starts the session on the engine, which gets the whole configuration.
Status AnalysisSession::Start() {
    // Generation B and the decode engine can't analyse.
    if (engine_.packets != PacketEngine::GenerationC && engine_.packets != PacketEngine::GenerationD)
        return Status::Failed;
    Status status = CreateBuffers();
    if (status == Status::Ok) {
        Properties().SetRunning(true);
        BeginTask();
        packets_.Write(Packet::StartSession);
        WriteConfiguration();
        status = Send({});
    }
    if (status != Status::Ok) Stop();
    return status;
}

void AnalysisSession::Stop() {
    Properties().SetRunning(false);
    Properties().Sent().MarkAllDue();  // the next start sends the whole configuration again
    sessionBuffer_.reset();
    codedBuffer_.reset();
    references_.reset();
}

/// Whether the engine can read the picture. It reads as many rows as the property `kHeight` says, which is
/// 1088 by default: a picture with 1080 rows has to have enough memory after them.
bool AnalysisSession::CanRead(VideoSurface* picture) const {
    return picture && picture->GetFormat() == SurfaceFormat::NV12 && picture->MainPlane() &&
           IsReadable(picture->MainPlane()->swizzleMode) &&
           picture->GetWidth() >= Properties().Value(AnalysisProperty::kWidth) &&
           StoredRows(*picture) >= Properties().Value(AnalysisProperty::kHeight);
}

/// Has the engine compare the input picture with the second one, and write results into the output buffer.
Status AnalysisSession::Run() {
    const std::scoped_lock turn(device_.GraphicsLock());  // keeps surfaces from ending: see `EndSurface`
    VideoSurface* const input = FindSurface(AnalysisProperty::kInputPicture);
    VideoSurface* const second = FindSurface(AnalysisProperty::kSecondPicture);
    VideoSurface* const output = FindSurface(AnalysisProperty::kOutputBuffer);
    // The application may leave out the output buffer, but not destroy one that it has set.
    const bool isRightOutput = output ? IsLaidOutForEngines(*output) && HasRoom(*output)
                                      : Properties().Value64(AnalysisProperty::kOutputBuffer) == 0;
    if (!CanRead(input) || !CanRead(second) || !isRightOutput) return Status::Failed;
    // If the task can't be submitted, the parts of the configuration in it have to be sent again.
    Undo undo([this, sent = Properties().Sent()] { Properties().Sent() = sent; });
    BeginTask();
    WriteConfiguration();
    WriteReferencePool();
    WriteInput(*input);
    if (output) WriteOutput(*second, *output);
    packets_.Write(Packet::Run);
    if (output) output->MarkWritten();
    const std::array used{input, second, output};
    return undo.UnlessOk(Send(std::span(used).first(output ? 3 : 2)));
}

/// Begins the packets of a task. All have the number 1, as the engine doesn't report about them. Unlike
/// encoders' submissions, they don't begin with their total length (`hasSubmissionPacket`).
void AnalysisSession::BeginTask() {
    packets_.Begin({.sessionBuffer = sessionBuffer_->MainPlane(), .task = 1, .hasSubmissionPacket = false});
    packets_.Write(Packet::OutputRing, packet::OutputRing{.bytes = outputBytes_},
                   {{&packet::OutputRing::address, codedBuffer_->MainPlane()}});
}

/// Submits the task's packets. Graphics doesn't use `surfaces` until the engine has finished with them.
Status AnalysisSession::Send(std::span<VideoSurface* const> surfaces) {
    if (const Status status = packets_.Finish(); status != Status::Ok) return status;
    return submitter_.Send(packets_.Words(), packets_.Addresses(), surfaces);
}

/// Writes the parts of the configuration that the engine hasn't got in their present form.
void AnalysisSession::WriteConfiguration() {
    WriteIfDue(ConfigPart::FrameSize, [this](const PropertyReader& read) { WriteStream(read); });
    WriteIfDue(ConfigPart::Tuning, [this](const PropertyReader& read) {
        WriteTuning(read);
        Properties().Sent().MarkSent(ConfigPart::Preset);  // not needed: the tuning replaces the defaults
    });
    WriteIfDue(ConfigPart::Preset, [this](const PropertyReader&) { packets_.Write(Packet::Defaults); });
    WriteIfDue(ConfigPart::Quantizer, [&](const PropertyReader& read) {
        // Read the surfaces as well, so that this part is also due when one of them changes: the engine then
        // expects the packet with the QP again.
        for (const uint8_t id : {AnalysisProperty::kInputPicture, AnalysisProperty::kSecondPicture,
                                 AnalysisProperty::kOutputBuffer}) {
            read(id);
        }
        packets_.Write(Packet::LayerQp,
                       packet::LayerQp{.value = read(AnalysisProperty::kQp), .minimum = 1, .maximum = 51});
    });
}

/// Writes the size and the coding tools, with all filters off.
void AnalysisSession::WriteStream(const PropertyReader& read) {
    using enum AnalysisProperty::Id;
    const FrameSize size = SizeOfPictures();
    // `SizeOfPictures` depends on these, but only `read` has this part sent again when one changes.
    for (const uint8_t id : {kWidth, kHeight, kStandard}) read(id);
    // The engine gets the level as two flags, whose meaning only it knows.
    const uint32_t level = read(kSessionLevel);
    const uint32_t levelA = level >= 1, levelB = level == 2;
    // Slices of more blocks than a picture has: each picture is one slice.
    const uint32_t pixels = size.width * size.height;
    WriteFrameSize(packets_, size);
    if (size.codesHevc) {
        packets_.Write(Packet::HevcSliceControl, packet::HevcSliceControl{.blocksPerSlice = pixels / 64,
                                                                          .blocksPerSegment = pixels / 64});
        packets_.Write(Packet::HevcDeblocking, packet::HevcDeblocking{.isDisabled = 1, .isSaoDisabled = 1});
        packets_.Write(Packet::HevcCodingTools,
                       packet::HevcCodingTools{.amp_disabled = read(kSessionFlag13) == 0,
                                               .strong_intra_smoothing = read(kSessionFlag14),
                                               .constrained_intra_pred = read(kSessionFlag11),
                                               .flag68 = levelA,
                                               .flag69 = levelB});
    } else {
        packets_.Write(Packet::H264SliceControl,
                       packet::H264SliceControl{.macroblocksPerSlice = pixels / 16});
        packets_.Write(Packet::H264Deblocking, packet::H264Deblocking{.isDisabled = 1});
        packets_.Write(Packet::H264StreamOptions,
                       packet::H264StreamOptions{
                           .constrainedIntra = read(kSessionFlag11), .flag60 = levelA, .flag61 = levelB});
    }
}

/// Writes the values that control the search. Only the engine knows what they mean.
void AnalysisSession::WriteTuning(const PropertyReader& read) {
    using enum AnalysisProperty::Id;
    // Read the properties of both codecs, so that a change of any of them has the tuning sent. The others in
    // this range aren't tuning: `WriteStream` sends the first three, and no packet has 35 and 36.
    constexpr std::array<uint8_t, 5> kOthers{kSessionFlag11, kSessionFlag13, kSessionFlag14, 35, 36};
    for (uint8_t id = kMode; id < kCount; ++id) {
        if (std::ranges::find(kOthers, id) == kOthers.end()) read(id);
    }
    const uint32_t mode = read(kMode);
    if (CodesHevc()) {
        packets_.Write(Packet::EncodeMode, packet::EncodeMode{.mode = mode, .flag = read(kEncodeFlag12)});
        // Properties by their numbers, with two flags that are always set here. No packet has 27.
        packets_.Write(
            Packet::HevcTuning,
            std::array{read(19), read(20), read(21), read(22), read(23), read(24), read(25), read(26),
                       read(28), read(29), read(30), read(31), 1u, 1u, read(kHevcFlag37), read(kHevcFlag38)});
        return;
    }
    // For H.264, the engine has other codes for the values of the property `kMode`.
    constexpr std::array<uint32_t, 6> kModeCodes{4, 7, 5, 8, 6, 9};
    packets_.Write(Packet::EncodeMode,
                   packet::EncodeMode{.mode = kModeCodes[mode], .flag = read(kEncodeFlag12)});
    std::array<uint32_t, 16> values;
    for (uint8_t i = 0; i < values.size(); ++i) values[i] = read(static_cast<uint8_t>(kH264Tuning39 + i));
    WriteH264Tuning(packets_, values);
}

/// Writes where the engine may keep its one reconstructed picture: luma at the start of `references_`.
void AnalysisSession::WriteReferencePool() {
    const FrameSize size = SizeOfPictures();
    const uint64_t lumaBytes = uint64_t{size.Pitch()} * size.height;
    packet::ReferencePool pool{.pitches = {size.Pitch(), size.Pitch()}, .count = 1};
    pool.pictures[0].chroma = static_cast<uint32_t>(AlignUp(lumaBytes, FrameSize::kPitchStep));
    packets_.Write(Packet::ReferencePool, pool, {{&packet::ReferencePool::memory, references_->MainPlane()}});
}

/// Writes the input as a predicted picture without a reference. `isHevc` is set for both codecs, as an
/// analysis reads the same formats and layouts as HEVC encoding.
void AnalysisSession::WriteInput(VideoSurface& input) {
    constexpr uint32_t kNoReference = 0xFFFF;  // encoders send -1
    WriteInputPicture(packets_, input,
                      {.type = PictureKind::Predicted,
                       .outputBytes = pictureBytes_,
                       .reference = kNoReference,
                       .isHevc = true});
    if (CodesHevc()) return;
    // With H.264, a packet about references has to follow. Its initial values say that there are none.
    if (engine_.packets == PacketEngine::GenerationD) {
        packets_.Write(Packet::H264References, packet::WideH264References{});
    } else {
        packets_.Write(Packet::H264References, packet::H264References{});
    }
}

/// Writes where the results go, and the second picture. Generation C gets only the address of that.
void AnalysisSession::WriteOutput(VideoSurface& second, VideoSurface& output) {
    using enum AnalysisProperty::Id;
    using Record = packet::AnalysisOutput;
    Record record{.granularity = Properties().Value(kGranularity), .parts = Properties().Value(kOutputParts)};
    const HwSurface &luma = *second.MainPlane(), &chroma = PlaneOf(second, 1);
    if (engine_.packets == PacketEngine::GenerationC) {
        packets_.Write(Packet::AnalysisOutput, record,
                       {{&Record::output, output.MainPlane()}, {&Record::luma, &luma}});
        return;
    }
    record.lumaPitch = luma.GetPitchInFormat(HwFormat::R8);
    record.chromaPitch = chroma.GetPitchInFormat(HwFormat::R8G8);
    record.swizzleMode = luma.swizzleMode;
    packets_.Write(
        Packet::AnalysisOutput, record,
        {{&Record::output, output.MainPlane()}, {&Record::luma, &luma}, {&Record::chroma, &chroma}});
}

/// Whether the surface has space for all parts that the engine will write.
bool AnalysisSession::HasRoom(VideoSurface& output) const {
    std::array<Part, 3> parts{};
    const Part& last = parts[DescribeOutput(parts) - 1];
    if (!output.MainPlane()) return false;
    const uint32_t room = HasTwoPlanes(output) ? ChromaDistance(output) + PlaneOf(output, 1).GetSizeBytes()
                                               : output.MainPlane()->GetSizeBytes();
    return room >= last.offset + last.bytes;
}

/// Lists the parts of the output buffer, one after another, that the property `kOutputParts` asks for with a
/// bit for each. Only the engine and its users know what they hold.
size_t AnalysisSession::DescribeOutput(std::array<Part, 3>& parts) const {
    using enum AnalysisProperty::Id;
    enum PartKind : uint32_t { kFirst = 1, kSecond = 2, kThird = 4 };
    const uint32_t wanted = Properties().Value(kOutputParts);
    // A part has some bytes for each block at granularity 1, and at each further one a quarter of these.
    const FrameSize size = SizeOfPictures();
    const uint32_t blockSide = size.codesHevc ? 64 : 16, blockBytes = size.codesHevc ? 64 : 4;
    const auto blocks =
        static_cast<uint32_t>(DivideUp(size.width, blockSide) * DivideUp(size.height, blockSide));
    const uint32_t bytes = (blockBytes * blocks) >> (2 * (Properties().Value(kGranularity) - 1));
    size_t count = 0;
    // The first entry is there even if its part isn't wanted: then it has no kind. Its size is doubled if no
    // part is wanted at all.
    parts[count++] = {wanted & kFirst, 0, wanted == 0 ? 2 * bytes : bytes};
    uint32_t end = bytes;
    if ((wanted & kFirst) && (wanted & kSecond)) {
        parts[count++] = {kSecond, end, bytes};
        end += bytes;
    }
    constexpr uint32_t kUnknownSize = 1;  // only the engine knows how long the third part is
    if (wanted & kThird) parts[count++] = {kThird, end, kUnknownSize};
    return count;
}

}  // namespace mmd
