#include "encode/newer/settings/definitions_file.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

#include "encode/newer/engine/engine_memory.h"
#include "frontend/d3d11/dxx_device.h"
#include "gpu/surface_lock.h"
#include "simulator/host/testbed.h"

namespace mmd::definitions_file_test {
namespace {

namespace fs = std::filesystem;

std::string Word(uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }
/// A table in the file: its kind, id and size, and then its values.
std::string Entry(uint32_t kind, uint32_t id, uint32_t size, const std::string& values) {
    return Word(kind) + Word(id) + Word(size) + values;
}

/// Encode engines convert pictures by tables from a file of the driver, which may be damaged.
TEST(FormatConversionFile, ReturnsTheRequestedTableUnlessTheFileIsInvalid) {
    std::string folder = fs::temp_directory_path() / "mmdXXXXXX";
    folder = std::string(mkdtemp(folder.data())) + "/";
    sim::HostDescription description;
    description.machine.systemDirectory = folder;
    sim::Testbed bed(description);
    GpuDevice& device = *bed.OpenDx11().Library();
    const SurfaceRequest request = EngineMemory(device, PacketEngine::GenerationD, /*codesHevc=*/true).table;
    // The file begins with a header of 128 bytes: its version, 1.0, as values of four and two bytes, and 122
    // others.
    const std::string rest(122, '\0'), version = Word(1) + std::string(2, '\0');
    const std::string otherVersion = Word(1) + std::string("\1\0", 2);  // 1.1

    constexpr uint32_t kTables = 1, kOtherKind = 2;  // kinds of entries; others than tables are skipped
    constexpr uint32_t kTable = 7, kOtherTable = 6;  // ids; the first one is requested
    struct Case {
        const char* name;
        std::string file, table;  // an empty table means that the file is invalid
    };
    const std::string large(5000, 'x');  // longer than a page of memory
    const Case cases[] = {
        {"after other tables",
         version + rest + Entry(kOtherKind, kTable, 3, "abc") + Entry(kTables, kOtherTable, 2, "de") +
             Entry(kTables, kTable, 4, "good"),
         "good"},
        {"large table", version + rest + Entry(kTables, kTable, 5000, large), large},
        {"another version", otherVersion + rest + Entry(kTables, kTable, 4, "good"), ""},
        {"no such table", version + rest + Entry(kTables, kOtherTable, 2, "de"), ""},
        {"file ends within the table", version + rest + Entry(kTables, kTable, 9, "good"), ""},
        {"size larger than any file", version + rest + Entry(kTables, kTable, 0xFFFFFFFF, "good"), ""},
        {"empty table", version + rest + Entry(kTables, kTable, 0, ""), ""},
        {"only a header", version, ""},
    };
    for (const auto& [name, file, table] : cases) {
        SCOPED_TRACE(name);
        std::ofstream(folder + "vyrefctb.dat", std::ios::binary) << file;
        const DefinitionsTable loaded = LoadDefinitionsTable(device, kTable, request);
        ASSERT_EQ(static_cast<bool>(loaded), !table.empty());
        if (!loaded) continue;
        EXPECT_EQ(loaded.bytes, table.size());
        const SurfaceLock lock(*loaded.buffer);
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(lock.Bytes().data()), loaded.bytes), table);
    }
    // Without the file, there is no table either.
    fs::remove_all(folder);
    EXPECT_FALSE(LoadDefinitionsTable(device, kTable, request));
}

}  // namespace
}  // namespace mmd::definitions_file_test
