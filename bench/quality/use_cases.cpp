/*
 * Writes a table of use cases into a new temporary directory and hands out host descriptions that
 * name it as their system directory. The object owns that directory, so it must still exist when a
 * simulated computer reads the table.
 */
#include "use_cases.h"

#include <cstdlib>
#include <fstream>
#include <stdexcept>
#include <string>

#include "simulator/host/use_case_table.h"

namespace quality {
namespace {

std::filesystem::path MakeFolder() {
    std::string name = std::filesystem::temp_directory_path() / "use_cases_XXXXXX";
    // Replaces the six X in place, so `name` then holds the real path, and parallel runs get
    // separate directories.
    if (!mkdtemp(name.data())) throw std::runtime_error("no folder for the table of use cases");
    return name;
}

/// A capability record that allows every feature that the benchmark switches on.
mmd::CapabilityRecord MakeUseCase() {
    mmd::CapabilityRecord record = sim::PlainUseCase();
    record.features.denoise = record.features.detailEnhance = 1;
    record.features.cameraShake = 2;
    return record;
}

}  // namespace

UseCases::UseCases() : folder_(MakeFolder()) {
    constexpr uint32_t kClass = 37;  // of the only family that reads the table
    const std::vector<std::byte> table = sim::UseCaseTable({{kClass, 0, 0, 0}}, {MakeUseCase()});
    std::ofstream(folder_ / "oxqumd6a.cap", std::ios::binary)
        .write(reinterpret_cast<const char*>(table.data()), static_cast<std::streamsize>(table.size()));
}

UseCases::~UseCases() {
    // With an error code, a failed removal doesn't throw, which would end the program in a
    // destructor.
    std::error_code ignored;
    std::filesystem::remove_all(folder_, ignored);
}

sim::HostDescription UseCases::Describe(const sim::Chip& chip, const Settings& settings) const {
    sim::HostDescription description{.chip = chip, .settings = settings};
    description.machine.systemDirectory = folder_;
    return description;
}

}  // namespace quality
