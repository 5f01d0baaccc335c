#include "simulator/gpu/engines/stream_check.h"

#include "simulator/gpu/engines/streams.h"

namespace sim {

void StreamCheck::Run(Work& work) {
    switch (work.GetSubmission().engine) {
        case Engine::Graphics:
            break;
        case Engine::Decode:
            for (const EngineBuffer& buffer : ReadDecodeJob(work)) {
                work.SetPosition(buffer.dword);
                if (buffer.use != EngineBuffer::EndOfJob) work.ResolveRest(buffer.address);
            }
            break;
        case Engine::Jpeg:
            for (const JpegJob& job : ReadJpegJobs(work)) {
                work.SetPosition(job.dword);
                work.Resolve(job.bitstream, job.bitstreamBytes);
                for (const uint32_t offset : job.offsets) work.ResolveRest(job.target + offset);
            }
            break;
        case Engine::Packets:
            ReadEnginePackets(work);
            break;
        case Engine::Registers:
            ReadRegisterAccesses(work);
            break;
    }
}

}  // namespace sim
