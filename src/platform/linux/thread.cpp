#include "platform/thread.h"

#include <sys/resource.h>

namespace mmd::platform {

/// Priorities are nice values.
void NativeThread::SetPriority(Priority priority) {
    int nice = 0;
    switch (priority) {
        case Priority::BelowNormal: nice = 5; break;
        case Priority::Normal: nice = 0; break;
        case Priority::Highest: nice = -10; break;
    }
    // On Linux, each thread has a nice value of its own, by its thread id.
    if (IsRunning()) setpriority(PRIO_PROCESS, Id(), nice);
}

}  // namespace mmd::platform
