#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <set>
#include <string>

namespace mmd::include_order_test {
namespace {

/// The library's folders with their layer. A folder may include from its own layer and from those below.
const std::map<std::string, int> kLayers{
    {"platform", 0},  {"services", 1}, {"module", 2},   {"addressing", 2}, {"gpu", 3},
    {"kernels", 4},   {"compute", 4},  {"power", 5},    {"capability", 5}, {"decode", 6},
    {"videoproc", 6}, {"encode", 6},   {"frontend", 7},
};

/// These files put everything together, so they may include from all layers.
const std::set<std::string> kComposers{"module/adapter_core.cpp", "module/device_base.cpp"};

/// Files that include from a higher layer, and its folder. Don't add any more.
const std::set<std::string> kExceptions{
    "module/adapter_queries.cpp -> gpu",
    "module/adapter_queries.cpp -> power",
    "gpu/surface_layout_policy.cpp -> decode",
    "gpu/underlay_event_view.cpp -> capability",
};

std::string FolderOf(const std::string& path) { return path.substr(0, path.find('/')); }

TEST(SourceFolders, IncludeOnlyFromTheirOwnAndLowerLayers) {
    const std::filesystem::path root = MMD_SOURCES;
    std::set<std::string> upward;
    size_t files = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
        const std::string extension = entry.path().extension();
        if (extension != ".h" && extension != ".cpp") continue;
        const std::string file = std::filesystem::relative(entry.path(), root);
        ASSERT_TRUE(kLayers.contains(FolderOf(file))) << file << " lies in a folder without a layer";
        ++files;
        std::ifstream text(entry.path());
        for (std::string line; std::getline(text, line);) {
            constexpr std::string_view kInclude = "#include \"";
            if (!line.starts_with(kInclude)) continue;
            const auto included = kLayers.find(FolderOf(line.substr(kInclude.size())));
            if (included == kLayers.end() || kComposers.contains(file)) continue;
            if (included->second > kLayers.at(FolderOf(file))) upward.insert(file + " -> " + included->first);
        }
    }
    EXPECT_GT(files, 100u) << "the library's sources weren't found";
    EXPECT_EQ(upward, kExceptions);
}

}  // namespace
}  // namespace mmd::include_order_test
