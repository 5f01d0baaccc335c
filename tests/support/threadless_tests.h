#pragma once

/// The thread sanitizer finds nothing in tests without threads, and takes long over them. Where the
/// environment's MMD_THREADLESS names a folder, released tests note there which of them start none, and those
/// under the thread sanitizer leave these out. The threads for timers and notices of the system don't count:
/// they start with each adapter, and the other tests have them as well. Sources that have only such tests
/// aren't even built for it.
void HeedThreadlessTests();
