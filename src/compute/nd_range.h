#pragma once

#include <cstdint>

#include "compute/kernel.h"
#include "compute/queue.h"

namespace mmd::compute {

/// The items for which a kernel runs. Dimensions that aren't used don't count.
struct NDRange {
    uint32_t dimensions = 0;
    const uint64_t* offset = nullptr;  ///< null: 0
    const uint64_t* globalSize = nullptr;
    const uint64_t* localSize = nullptr;  ///< of a group; null: the runtime chooses
};

/// Without a queue and its commands, for a kernel whose arguments are all the library's own.
CallStatus RunAtOnce(Kernel& kernel, const NDRange& range);

/// The command with a copy of the arguments, for the caller to submit.
Result<Command> PrepareNDRange(Kernel& kernel, CommandQueue& queue, const NDRange& range,
                               const WaitList& wait);

CallStatus EnqueueNDRangeKernel(Kernel& kernel, CommandQueue* queue, const NDRange& range,
                                const WaitList& wait = {});

}  // namespace mmd::compute
