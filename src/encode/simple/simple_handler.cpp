#include "encode/simple/simple_handler.h"

#include <algorithm>

namespace mmd {

SimpleHandler::SimpleHandler(GpuDevice& device)
    : JobHandler(kEncodePicture, kQueryPicture), device_(device) {}

JobResult SimpleHandler::Open(ClientRecord command, std::unique_ptr<SimpleEncoder>& encoder) {
    command.Put(kData, uint64_t{0});
    encoder = std::make_unique<SimpleEncoder>(device_);
    return JobResultOf(encoder->Open());
}

JobResult SimpleHandler::Run(uint32_t number, SimpleEncoder& encoder, ClientRecord command,
                             std::span<VideoSurface* const> surfaces) {
    constexpr size_t kSize = 32, kNumberAddress = 104;  // places in the commands
    switch (number) {
        case kInitializeEncoder:
            return JobResultOf(encoder.Init(command.Get(kSize), command.Get(kSize + 4)));
        case kEncodePicture: {
            constexpr size_t kPictures = 3;
            const ClientRecord out = command.Follow(kNumberAddress);
            if (!out || surfaces.size() < kPictures ||
                std::ranges::find(surfaces, nullptr) != surfaces.end()) {
                return JobResult::Refused;
            }
            uint64_t frame = 0;
            const Status status = encoder.Encode(surfaces.first<kPictures>(), frame);
            if (status == Status::Ok) out.Put(0, frame);
            return JobResultOf(status);
        }
        default:
            return JobResultOf(encoder.Query(command.Get<uint64_t>(kData)));
    }
}

}  // namespace mmd
