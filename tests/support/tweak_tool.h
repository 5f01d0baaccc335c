#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unistd.h>

#include "mmd/tuning_block.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/shared_block.h"
#include "services/bytes.h"

namespace mmd {

/// Stands for the developers' tool, which changes tuning values through shared memory. All test processes of
/// a user share this memory, so a lock file lets one of them use it at a time. Create it before a
/// ManualClock, which would cut the wait for the lock short.
class TweakTool {
public:
    TweakTool() {
        const std::string file = "/dev/shm/mmd_tweak_test-" + std::to_string(geteuid()) + ".lock";
        // The platform layer locks files that are open for writing, so this fails while another test has it
        // open.
        for (int tries = 0; !turn_ && tries < 200000; ++tries) {
            turn_ = platform::File::Open(file, platform::Mode::Append);
            if (!turn_) platform::Sleep(platform::ms(1));
        }
        EXPECT_TRUE(turn_);
        // Another process may have left its list of values in the block.
        const std::scoped_lock lock(*block_);
        std::ranges::fill(block_->Data(), std::byte{});
    }
    ~TweakTool() { Set(/*entry=*/0, "", 0); }  // leaves an empty list

    /// Writes entry `entry` of the list. An empty name ends the list.
    void Set(size_t entry, const char* name, float value) {
        const std::scoped_lock lock(*block_);
        TuningEntry made{.value = value};
        std::strncpy(made.name.data(), name, made.name.size());
        Put(block_->Data(), entry * sizeof(made), made);
    }

private:
    std::optional<platform::File> turn_;
    std::unique_ptr<platform::SharedBlock> block_ =
        platform::SharedBlock::Open(TuningBlock::kName, TuningBlock::kMutexName, TuningBlock::kSize);
};

}  // namespace mmd
