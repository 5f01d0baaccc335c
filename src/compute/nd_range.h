#pragma once

#include <cstdint>

#include "compute/kernel.h"
#include "compute/queue.h"

namespace mmd::compute {

/// The range of work items (threads) that run a kernel, in one to three dimensions.
struct NDRange {
    uint32_t dimensions = 0;
    const uint64_t* offset = nullptr;      ///< of the first item; null: 0
    const uint64_t* globalSize = nullptr;  ///< items
    const uint64_t* localSize = nullptr;   ///< items of a group; null: the runtime chooses
};

/// Runs a kernel of the library itself without a queue. None of its arguments may be an object.
CallStatus RunAtOnce(Kernel& kernel, const NDRange& range);

/// Makes the command that runs the kernel, with a copy of its arguments. The caller submits it.
Result<Command> PrepareNDRange(Kernel& kernel, CommandQueue& queue, const NDRange& range,
                               const WaitList& wait);

/// Runs a kernel in the order of a queue.
CallStatus EnqueueNDRangeKernel(Kernel& kernel, CommandQueue* queue, const NDRange& range,
                                const WaitList& wait = {});

}  // namespace mmd::compute
