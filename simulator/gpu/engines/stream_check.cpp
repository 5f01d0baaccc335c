/*
 * Runs the parser that suits the submission's engine just for the faults it reports, and drops the
 * result.
 */
#include "simulator/gpu/engines/stream_check.h"

#include "simulator/gpu/engines/streams.h"

namespace sim {

void StreamCheck::Run(Work& work) {
    if (work.GetSubmission().engine == Engine::Packets) {
        ReadEnginePackets(work);
    } else {
        ReadRegisterAccesses(work);
    }
}

}  // namespace sim
