/*
 * Decodes the JPEG images of a piece of work, one job after the other, into the surfaces that the
 * jobs name. Jobs with an empty image or target are passed over, as are those whose untiled target
 * fails the check for linear memory. The decoder's complaint and its picture are separate results,
 * so one job can lead to both.
 */
#include "simulator/gpu/engines/jpeg_engine.h"

#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/test_picture.h"

namespace sim {

void JpegEngine::Run(Work& work) {
    for (const JpegJob& job : ReadJpegJobs(work)) {
        work.SetPosition(job.dword);
        const ByteView image = work.Resolve(job.bitstream, job.bitstreamBytes);
        const std::span<std::byte> buffer = work.ResolveRest(job.target);
        if (image.empty() || buffer.empty()) continue;
        if (!job.isInTiles && !work.IsLinear(job.target, "a photograph")) continue;
        const PlaneFields fields{job.pitches[0], job.pitches[1] / 2, job.offsets[0], job.offsets[1]};
        Complaints complaints;
        const auto picture = decoder_.Decode(image, complaints);
        if (!complaints.damage.empty()) reportDamage(complaints.damage);
        if (picture) {
            const DecodeTarget target(buffer, fields, picture->Width(), picture->Height());
            if (!target.HasRoomFor(picture->Width(), picture->Height())) {
                work.Report(FaultKind::BadMessage, job.target, "the image is larger than its target");
            }
            target.Store(*picture);
        } else {
            // A damaged image becomes a test picture. Its size is unknown, so that fills the whole target.
            constexpr uint32_t kAnyHeight = 16384;
            // The checksum of the image's bytes goes into the test picture, which ties what is
            // drawn to the data that couldn't be decoded.
            const TestPicture substitute{static_cast<uint8_t>(Codec::MotionJpeg), 0, Crc32(image)};
            substitute.Draw(DecodeTarget(buffer, fields, fields.lumaPitch, kAnyHeight));
        }
    }
}

}  // namespace sim
