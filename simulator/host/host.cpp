#include "simulator/host/host.h"

#include <algorithm>
#include <iterator>
#include <sstream>
#include <string>

namespace sim {
namespace {

/// The simulated GPU for a description. Test firmware of the first encode engine writes larger reports, for
/// which the library has a setting; the GPU then has that firmware.
GpuModel ModelOf(const HostDescription& description) {
    GpuModel model{.family = description.chip.family, .revision = description.chip.revision};
    for (const auto& [name, value] : description.settings) {
        constexpr uint64_t kWord = 4;
        if (name == "QorExtraFeedbackSize")
            model.reportBytes += (std::stoull(value) + kWord - 1) / kWord * kWord;
    }
    return model;
}

}  // namespace

Host::Host(const HostDescription& description)
    : faults(description.faults),
      gpu(ModelOf(description)),
      displays(journal),
      driver(description, journal, faults, &displays),
      allocations(description, gpu, journal, faults),
      contexts(gpu, allocations, displays, journal, faults) {}

std::vector<std::string> Host::Problems() {
    std::vector<std::string> problems = journal.misuses;
    for (const Fault& fault : gpu.TakeFaults()) {
        std::ostringstream text;
        text << fault;
        problems.push_back(text.str());
    }
    std::ranges::move(displays.Leftovers(), std::back_inserter(problems));
    std::ranges::move(contexts.Leftovers(), std::back_inserter(problems));
    std::ranges::move(allocations.Leftovers(), std::back_inserter(problems));
    return problems;
}

}  // namespace sim
