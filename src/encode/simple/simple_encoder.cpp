#include "encode/simple/simple_encoder.h"

#include <algorithm>
#include <atomic>

#include "encode/framework/picture_planes.h"
#include "encode/newer/engine/engine_memory.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr size_t kPayloadWords = 62;  // all packets are equally long, whatever they use of that

/// The engine writes a picture's number into the status buffer once it has encoded it. The last 16 pictures
/// have entries of their own there, so that a later number doesn't stand for a lost picture.
constexpr uint32_t kStatusEntries = 16, kStatusBytes = 256;

uint32_t StatusOffset(uint64_t number) {
    return static_cast<uint32_t>(number % kStatusEntries) * kStatusBytes;
}

// Hosts don't get `hostWord` without `SurfaceRequest::kUseHostWord`.
constexpr SurfaceRequest kSimpleMemory{.heapType = HeapType::Visible, .hostWord = 256};

uint32_t BytePitch(VideoSurface& picture) { return PlaneOf(picture, 0).GetPitchInFormat(HwFormat::R8); }

}  // namespace

/// Types of packets: those up to `kReference` describe the session and the picture, the others are commands.
/// Payloads have words without a known meaning, which get the values that engines expect.
enum SimpleEncoder::PacketType : uint32_t {
    kSession = 1,
    kFrame = 2,
    kSize = 3,
    kInput = 4,
    kWritten = 5,     ///< the picture that the engine writes
    kOwnPicture = 6,  ///< memory of its own for a picture
    kReference = 7,   ///< the reference picture
    kInitialize = 0x8000001,
    kClose = 0x8000002,
    kEncodeFrame = 0x8000003,
};

SimpleEncoder::SimpleEncoder(GpuDevice& device)
    : device_(device),
      stream_(device, EngineKind::SimpleEncode),
      submitter_(device, EngineKind::SimpleEncode) {}

SimpleEncoder::~SimpleEncoder() {
    if (!status_) return;
    Begin();
    Submit(kClose, /*input=*/nullptr);
}

Status SimpleEncoder::Open() {
    // As large as those of decoders, though tasks are short.
    constexpr EngineRequest kRequest{.commandSize = 32768, .allocationCount = 128};
    return device_.GetContext(EngineKind::SimpleEncode) ? stream_.Open(kRequest) : Status::Failed;
}

std::span<uint32_t> SimpleEncoder::Append(PacketType type) { return packets_.Add(type, kPayloadWords); }

/// Begins the packets of a new task with the session's.
void SimpleEncoder::Begin() {
    constexpr uint32_t kVersion = 12;
    packets_.Clear();
    const std::span session = Append(kSession);
    session[0] = stream_.Id();
    packets_.PutAddress(session, 1, *sessionBuffer_->MainPlane());
    session[3] = kVersion;
}

/// Appends the packet with the picture's number. `Submit` adds the length of all packets from it on.
void SimpleEncoder::AppendFrame() {
    frame_ = packets_.Words().size();
    Append(kFrame)[1] = nextNumber_;
}

/// Ends the task with the command `work`, which `Init` has appended already, and submits it.
Status SimpleEncoder::Submit(PacketType work, VideoSurface* input) {
    if (work != kInitialize) Append(work);
    constexpr size_t kFrameLength = 2;  // word of `kFrame` after size and type; closing has no such packet
    if (work != kClose) packets_.Words()[frame_ + kFrameLength] = packets_.BytesFrom(frame_);
    return submitter_.Send(packets_.Words(), packets_.Addresses(), std::span(&input, input ? 1 : 0));
}

/// Creates the session's memory, and tells the engine the size of the pictures.
Status SimpleEncoder::Init(uint32_t width, uint32_t height) {
    if (width > kMostWidth || height > kMostHeight) return Status::NotSupported;
    if (width == 0 || height == 0 || status_) return Status::Failed;
    constexpr uint32_t kSessionBytes = 0x20000, kAllStatusBytes = kStatusEntries * kStatusBytes;
    // Create the engine's memory, and the status buffer, which the CPU reads.
    OwnedSurface status;
    Status result =
        CreateSurface(device_, sessionPicture_, width, height, SurfaceFormat::NV12, kSimpleMemory);
    if (result == Status::Ok)
        result = CreateEngineBuffer(device_, sessionBuffer_, kSessionBytes, kSimpleMemory);
    SurfaceRequest shared = kSimpleMemory;
    shared.cpuUse = CpuUse::Reads;
    if (result == Status::Ok) result = CreateEngineBuffer(device_, status, kAllStatusBytes, shared);
    if (result == Status::Ok) result = status->Lock(0);
    if (result != Status::Ok || !status->MainPlane()->cpuAddress) return Status::Failed;
    std::fill_n(status->MainPlane()->cpuAddress, kAllStatusBytes, std::byte{});

    // Tell the engine the size in whole blocks, how much was added for that, and the pitches of its own
    // pictures. The meaning of the other words isn't known.
    width_ = width;
    height_ = height;
    Begin();
    Append(kInitialize);
    AppendFrame();
    const std::span size = Append(kSize);
    const auto fullWidth = static_cast<uint32_t>(AlignUp(width, 64));
    const auto fullHeight = static_cast<uint32_t>(AlignUp(height, 16));
    const auto pitch = static_cast<uint32_t>(AlignUp(fullWidth, 256));
    std::ranges::copy(std::array<uint32_t, 13>{fullWidth, fullHeight, fullWidth - width, fullHeight - height,
                                               0, pitch, pitch, 64, 0, 64, 0, 3, 0},
                      size.begin());
    result = Submit(kInitialize, /*input=*/nullptr);
    if (result == Status::Ok) status_ = std::move(status);
    return result;
}

/// Appends the picture to encode, and where its number is written when that is done.
void SimpleEncoder::AppendInput(VideoSurface& picture) {
    const std::span input = Append(kInput);
    packets_.PutAddress(input, 0, PlaneOf(picture, 0));
    packets_.PutAddress(input, 2, PlaneOf(picture, 1));
    input[4] = BytePitch(picture);
    input[5] = PlaneOf(picture, 1).GetPitchInFormat(HwFormat::R8G8);
    packets_.PutAddress(input, 7, *status_->MainPlane(), StatusOffset(nextNumber_));
}

/// Appends one of the other pictures. The layout of the packet depends on its type.
void SimpleEncoder::AppendPicture(PacketType type, VideoSurface& picture) {
    const std::span packet = Append(type);
    const uint32_t pitch = BytePitch(picture);
    if (type == kReference) {
        packets_.PutAddress(packet, 0, PlaneOf(picture, 0));
        std::ranges::copy(std::array{ChromaDistance(picture), picture.GetWidth(), picture.GetHeight(), pitch},
                          packet.begin() + 2);
        return;
    }
    std::ranges::copy(std::array{ChromaDistance(picture), pitch, pitch}, packet.begin() + 1);
    packets_.PutAddress(packet, 4, PlaneOf(picture, 0));
}

/// Submits a picture with the surface that the engine writes, and the reference picture.
Status SimpleEncoder::Encode(std::span<VideoSurface* const, 3> pictures, uint64_t& number) {
    const auto coversFrame = [this](VideoSurface* picture) {
        return picture->GetWidth() >= width_ && picture->GetHeight() >= height_;
    };
    // The packets have no field for a tiled layout.
    const auto isReadable = [](VideoSurface* picture) {
        return IsTwoPlane420(picture->GetFormat()) && picture->MainPlane() && IsLaidOutForEngines(*picture);
    };
    // The third picture may be smaller: its packet has its size.
    if (!status_ || !std::ranges::all_of(pictures, isReadable) ||
        !std::ranges::all_of(pictures.first<2>(), coversFrame)) {
        return Status::Failed;
    }
    number = nextNumber_;
    Begin();
    AppendFrame();
    AppendInput(*pictures[0]);
    AppendPicture(kWritten, *pictures[1]);
    pictures[1]->MarkWritten();
    AppendPicture(kOwnPicture, *sessionPicture_);
    AppendPicture(kReference, *pictures[2]);
    const Status status = Submit(kEncodeFrame, pictures[0]);
    if (status == Status::Ok) ++nextNumber_;
    return status;
}

/// `Ok` once the engine has encoded the picture, `Busy` until then, `Failed` if it got lost.
Status SimpleEncoder::Query(uint64_t number) const {
    if (!status_ || number >= nextNumber_) return Status::Failed;
    const auto isCoded = [&] {
        auto& word = *reinterpret_cast<uint32_t*>(status_->MainPlane()->cpuAddress + StatusOffset(number));
        return number <= std::atomic_ref(word).load(std::memory_order_acquire);
    };
    if (isCoded()) return Status::Ok;
    // The host can drop commands silently. An idle engine won't encode the picture any more.
    if (!submitter_.IsEngineIdle()) return Status::Busy;
    return isCoded() ? Status::Ok : Status::Failed;
}

SimpleHandler::SimpleHandler(GpuDevice& device)
    : JobHandler(/*work=*/JobCommand::EncodePicture, /*lastCommand=*/JobCommand::QueryPicture),
      device_(device) {}

JobStatus SimpleHandler::Open(ClientRecord command, std::unique_ptr<SimpleEncoder>& encoder) {
    command.Put(kData, uint64_t{0});  // no handle, if this fails
    encoder = std::make_unique<SimpleEncoder>(device_);
    return JobStatusOf(encoder->Open());
}

/// Executes one of this interface's own commands.
JobStatus SimpleHandler::Run(JobCommand number, SimpleEncoder& encoder, ClientRecord command,
                             std::span<VideoSurface* const> surfaces) {
    switch (number) {
        case JobCommand::InitializeEncoder:
            return JobStatusOf(encoder.Init(command.Get(&SimpleEncoderCommand::width),
                                            command.Get(&SimpleEncoderCommand::height)));
        case JobCommand::EncodePicture: {
            constexpr size_t kPictures = 3;  // to encode, to write, and the reference
            const ClientRecord out = command.Follow(&SimpleEncoderCommand::picture);
            if (!out || surfaces.size() < kPictures ||
                std::ranges::find(surfaces, nullptr) != surfaces.end()) {
                return JobStatus::InvalidArgument;
            }
            uint64_t frame = 0;
            const Status status = encoder.Encode(surfaces.first<kPictures>(), frame);
            if (status == Status::Ok) out.Put(0, frame);
            return JobStatusOf(status);
        }
        default:  // `QueryPicture`
            return JobStatusOf(encoder.Query(command.Get<uint64_t>(kData)));
    }
}

}  // namespace mmd
