#include <cstdio>
#include <cstdlib>
#include <pthread.h>

/// Programs with this file have no use for the thread sanitizer: they end as soon as anything in them starts
/// a thread.
extern "C" __attribute__((visibility("default"))) int pthread_create(pthread_t*, const pthread_attr_t*,
                                                                     void* (*)(void*), void*) noexcept {
    std::fputs("A thread starts; take this folder out of `threadless` in tests/CMakeLists.txt\n", stderr);
    std::abort();
}
