#pragma once

/// Skips tests without threads under the thread sanitizer, which finds nothing in them and is slow. Set the
/// environment variable MMD_THREADLESS to a folder: release builds record there which tests start no thread,
/// and builds with the thread sanitizer leave these out. Source files with only such tests aren't even built
/// for it. The library's threads for timers and system notifications don't count: each adapter starts them,
/// so the remaining tests cover them, too.
void SkipThreadlessTests();
