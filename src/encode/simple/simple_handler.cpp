/*
 * Turns a client's commands into calls on its encoder, and the results into job statuses. `Open`
 * creates the encoder, and `Run` then sets its size, encodes pictures or asks about one. The
 * number that encoding writes for the client is what a later query passes in.
 */
#include "encode/simple/simple_handler.h"

#include <algorithm>

namespace mmd {

SimpleHandler::SimpleHandler(GpuDevice& device)
    : JobHandler(/*work=*/JobCommand::EncodePicture, /*lastCommand=*/JobCommand::QueryPicture),
      device_(device) {}

JobStatus SimpleHandler::Open(ClientRecord command, std::unique_ptr<SimpleEncoder>& encoder) {
    command.Put(kData, uint64_t{0});  // no handle, if this fails
    // The caller receives the object even if its `Open` fails.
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
            // A null anywhere in the list refuses the call, even after the third surface.
            if (!out || surfaces.size() < kPictures ||
                std::ranges::find(surfaces, nullptr) != surfaces.end()) {
                return JobStatus::InvalidArgument;
            }
            uint64_t frame = 0;
            const Status status = encoder.Encode(surfaces.first<kPictures>(), frame);
            // If encoding fails, the client's record keeps its old content.
            if (status == Status::Ok) out.Put(0, frame);
            return JobStatusOf(status);
        }
        default:  // `QueryPicture`
            return JobStatusOf(encoder.Query(command.Get<uint64_t>(kData)));
    }
}

}  // namespace mmd
