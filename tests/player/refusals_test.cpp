#include <gtest/gtest.h>
#include <map>

#include "player/film.h"
#include "support/failing_heap.h"

namespace mmd::refusals_test {
namespace {

using sim::Callback;
using sim::ClipPlayer;
using sim::Testbed;

constexpr size_t kPictures = 2;

/// An application that takes no notice of what goes wrong. Memory runs out for the library only.
void PlayStart(sim::Dx9Device& device, const Film& film) {
    const sim::HostScope application;
    ClipPlayer player(device, film.clip);
    for (size_t i = 0; i < kPictures && player.Decoder(); ++i) player.DecodeNext();
    if (player.Decoder()) player.Decoder().TakeReports();
}

void ExpectStart(sim::Dx9Device& device, const Film& film) {
    Screening screening(device, film);
    for (size_t i = 0; i < kPictures; ++i) ASSERT_TRUE(screening.Next());
}

/// Refusals that no host could mean: they would leave it with what nobody can give back.
constexpr Callback kNeverRefused[] = {Callback::DeviceFromHandle, Callback::DestroyResource,
                                      Callback::UnlockAllocation, Callback::DestroyContext,
                                      Callback::DestroyObject,    Callback::DestroySyncObject,
                                      Callback::ReleaseObject};

TEST(Refusals, OfTheHostAtAnyStep) {
    constexpr int kSteps = 40;  // of a callback that comes all the time
    const Film& film = Film::Get("hevc_default_lists.hevc");
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        Testbed bed({.chip = chip, .settings = {{"HWWim_NumInputBuffers", "2"}}});
        sim::Dx9Device& device = bed.OpenDx9();
        PlayStart(device, film);
        bed.journal.calls.clear();
        PlayStart(device, film);
        std::map<Callback, int> calls;
        for (const sim::HostCall& call : bed.journal.calls) ++calls[call.callback];
        for (const auto& [callback, count] : calls) {
            if (std::ranges::find(kNeverRefused, callback) != std::end(kNeverRefused)) continue;
            for (int i = 0; i < count; i += std::max(1, count / kSteps)) {
                SCOPED_TRACE(sim::NameOf(callback) + " " + std::to_string(i) + " on " +
                             std::to_string(chip.family));
                bed.faults.Fail(callback, 1, i);
                PlayStart(device, film);
                bed.faults = {};
                bed.gpu.TakeFaults();  // the host may have kept from it what the commands are about
                ExpectStart(device, film);
                if (HasFailure()) return;
            }
        }
    }
}

TEST(Refusals, OfMemoryAtAnyStep) {
    const Film& film = Film::Get("hevc_default_lists.hevc");
    for (const char* multiThread : {"0", "1"}) {
        Testbed bed({.settings = {{"HWWim_NumInputBuffers", "2"}, {"EnableDx9MTDecoder", multiThread}}});
        sim::Dx9Device& device = bed.OpenDx9();
        bool hasFailed = true;
        for (int nth = 1; hasFailed; ++nth) {
            SCOPED_TRACE(nth);
            {
                const FailingHeap heap(nth);
                PlayStart(device, film);
                hasFailed = heap.HasFailed();
            }
            ExpectStart(device, film);
            if (HasFailure()) return;
        }

        constexpr int kSurfaces = 30;  // a decoder with its buffers and targets has fewer
        for (int nth = 1; nth <= kSurfaces; ++nth) {
            SCOPED_TRACE(nth);
            bed.faults.FailAllocation(nth);
            PlayStart(device, film);
            bed.faults = {};
            ExpectStart(device, film);
            if (HasFailure()) return;
        }
    }
}

}  // namespace
}  // namespace mmd::refusals_test
