#include "encode/newer/settings/definitions_file.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "gpu/surface_lock.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "platform/files.h"
#include "services/bytes.h"

// The file "vyrefctb.dat" has tables with which encode engines convert input pictures whose format isn't the
// stream's. It is a header of 128 bytes, which begins with the version, and a list of entries.

namespace mmd {
namespace {

/// The kind of entry that holds a table; others are skipped.
constexpr uint32_t kTableEntry = 1;

/// The header of each entry in the file; `bytes` of data follow.
struct DefinitionsEntry {
    uint32_t kind = 0, id = 0, bytes = 0;
};

bool ReadDefinitionsEntry(platform::File& file, DefinitionsEntry& entry) {
    return file.Read(std::as_writable_bytes(std::span(&entry, 1))) == sizeof entry;
}

/// The data of the table with that number. Empty if the file has no such table, or is faulty.
std::vector<std::byte> ReadDefinitions(platform::File& file, uint32_t id) {
    std::array<std::byte, 128> header;
    if (file.Read(header) < header.size()) return {};
    const uint32_t majorVersion = At<uint32_t>(header, 0), minorVersion = At<uint16_t>(header, 4);
    if (majorVersion != 1 || minorVersion != 0) return {};
    DefinitionsEntry entry;
    while (ReadDefinitionsEntry(file, entry)) {
        if (entry.kind != kTableEntry || entry.id != id) {
            if (!file.Skip(entry.bytes)) return {};
            continue;
        }
        if (entry.bytes > file.Size()) return {};  // before memory is allocated for a wrong size
        std::vector<std::byte> table(entry.bytes);
        if (file.Read(table) < table.size()) return {};
        return table;
    }
    return {};
}

}  // namespace

/// Loads the table with the number `id` into GPU memory. Empty if that fails.
DefinitionsTable LoadDefinitionsTable(GpuDevice& device, uint32_t id, const SurfaceRequest& request) {
    const std::string directory(InfoOf(device).GetDriverDirectory());
    auto file = platform::File::Open(directory + "vyrefctb.dat", platform::Mode::Read);
    if (!file) return {};
    const std::vector<std::byte> values = ReadDefinitions(*file, id);
    if (values.empty()) return {};

    // Copy the table into a surface with rows of 256 bytes.
    constexpr uint32_t kRow = 256;
    DefinitionsTable table{.buffer = {}, .bytes = static_cast<uint32_t>(values.size())};
    const auto rows = static_cast<uint32_t>(DivideUp(values.size(), kRow));
    if (CreateSurface(device, table.buffer, kRow, rows, SurfaceFormat::X8, request) != Status::Ok) return {};
    {
        const SurfaceLock lock(*table.buffer);
        if (lock.Result() != Status::Ok || lock.Bytes().size() < values.size()) return {};
        std::ranges::copy(values, lock.Bytes().begin());
    }
    return table;
}

}  // namespace mmd
