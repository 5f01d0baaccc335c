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
std::string Entry(uint32_t kind, uint32_t id, uint32_t size, const std::string& values) {
    return Word(kind) + Word(id) + Word(size) + values;
}

TEST(DefinitionsFile, GivesTheTableThatWasAskedFor) {
    std::string folder = fs::temp_directory_path() / "mmdXXXXXX";
    folder = std::string(mkdtemp(folder.data())) + "/";
    sim::HostDescription description;
    description.machine.systemDirectory = folder;
    sim::Testbed bed(description);
    GpuDevice& device = *bed.OpenDx11().Library();
    const SurfaceRequest request = EngineMemory(device, PacketEngine::GenerationD, true).table;
    const std::string rest(122, '\0'), version = Word(1) + std::string(2, '\0');
    const std::string minor = Word(1) + std::string("\1\0", 2);

    struct Case {
        const char* name;
        std::string file, table;  // an empty table means that the file is invalid
    };
    const std::string large(5000, 'x');
    const Case cases[] = {
        {"behind others",
         version + rest + Entry(2, 7, 3, "abc") + Entry(1, 6, 2, "de") + Entry(1, 7, 4, "good"), "good"},
        {"large", version + rest + Entry(1, 7, 5000, large), large},
        {"another version", minor + rest + Entry(1, 7, 4, "good"), ""},
        {"missing", version + rest + Entry(1, 6, 2, "de"), ""},
        {"cut", version + rest + Entry(1, 7, 9, "good"), ""},
        {"longer than any file", version + rest + Entry(1, 7, 0xFFFFFFFF, "good"), ""},
        {"empty", version + rest + Entry(1, 7, 0, ""), ""},
        {"only a header", version, ""},
    };
    for (const auto& [name, file, table] : cases) {
        SCOPED_TRACE(name);
        std::ofstream(folder + "vyrefctb.dat", std::ios::binary) << file;
        const DefinitionsTable loaded = LoadDefinitionsTable(device, 7, request);
        ASSERT_EQ(static_cast<bool>(loaded), !table.empty());
        if (!loaded) continue;
        EXPECT_EQ(loaded.bytes, table.size());
        const SurfaceLock lock(*loaded.buffer);
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(lock.Bytes().data()), loaded.bytes), table);
    }
    fs::remove_all(folder);
    EXPECT_FALSE(LoadDefinitionsTable(device, 7, request));
}

}  // namespace
}  // namespace mmd::definitions_file_test
