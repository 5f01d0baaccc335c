#include "simulator/host/host.h"

#include <algorithm>
#include <iterator>
#include <sstream>

namespace sim {

Host::Host(const HostDescription& description)
    : faults(description.faults),
      gpu({.family = description.chip.family, .revision = description.chip.revision}),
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
