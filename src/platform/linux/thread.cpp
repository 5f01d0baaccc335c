#include "platform/thread.h"

#include <sys/resource.h>

namespace mmd::platform {

void NativeThread::SetPriority(Priority priority) {
    int nice = 0;
    switch (priority) {
        case Priority::BelowNormal:
            nice = 5;
            break;
        case Priority::Normal:
            nice = 0;
            break;
        case Priority::Highest:
            nice = -10;
            break;
    }
    // Linux keeps this value per thread, and thread ids are process ids here.
    if (IsRunning()) setpriority(PRIO_PROCESS, Id(), nice);
}

}  // namespace mmd::platform
