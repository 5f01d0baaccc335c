#include "capability/model/cm_model.h"

#include <cstring>
#include <gtest/gtest.h>

#include "capability/model/cap_table_file.h"
#include "capability/model/model_file.h"
#include "model_facts.h"
#include "support/loaded_settings.h"

namespace mmd::cm_model_test {
namespace {

TEST(CmModel, FindsUseCasesThatFitTheGpu) {
    const Settings settings;
    for (const auto& [family, revision] : {std::pair{120u, 20u}, {125u, 1u}, {130u, 20u}, {135u, 1u}}) {
        SCOPED_TRACE(family);
        const GpuFacts fast = PlainGpu(family, revision);
        GpuFacts slow = fast;
        slow.sustainableClocks->engine /= 4;
        auto model = CmModel::Load(settings, fast.capabilityClass);
        ASSERT_TRUE(model);
        ASSERT_TRUE(model->Evaluate(fast, false));
        const size_t useCases = model->Records().size();
        for (const CmCapabilityRecord& record : model->Records()) {
            EXPECT_LE(record.mode.engineClockMHz, 800u);
        }
        // What came out doesn't depend on what was judged before.
        model->Evaluate(slow, false);
        ASSERT_TRUE(model->Evaluate(fast, false));
        EXPECT_EQ(model->Records().size(), useCases);
    }
}

/// A table with two records for class 51 and one for class 52.
std::vector<std::byte> TableFile() {
    CmCapabilityRecord records[3];
    for (uint32_t i = 0; i < 3; ++i) {
        records[i].mode.engineClockMHz = 100 * (i + 1);
        records[i].mode.subvendorId = i == 1 ? 7 : kCapabilityAny;
    }
    CapTableEntry index[] = {{51, 0, 0, 1}, {52, 2, 0, 2}};
    const CapTableHeader header{.entryCount = 2, .recordCount = 3};
    CapTableKey key;
    key.Apply(std::as_writable_bytes(std::span(index)));
    key.Apply(std::as_writable_bytes(std::span(records)));
    std::vector<std::byte> file(sizeof header + sizeof index + sizeof records);
    std::memcpy(file.data(), &header, sizeof header);
    std::memcpy(file.data() + sizeof header, index, sizeof index);
    std::memcpy(file.data() + sizeof header + sizeof index, records, sizeof records);
    return file;
}

TEST(CapTable, HasRecordsForClassAndMaker) {
    const std::vector<std::byte> file = TableFile();
    EXPECT_EQ(ParseCapTable(file, 51, 7).size(), 2u);
    EXPECT_EQ(ParseCapTable(file, 51, 8).size(), 1u);
    ASSERT_EQ(ParseCapTable(file, 52, 8).size(), 1u);
    EXPECT_EQ(ParseCapTable(file, 52, 8)[0].mode.engineClockMHz, 300u);
    EXPECT_EQ(ParseCapTable(file, kAnyCapabilityClass, 7).size(), 3u);
    EXPECT_TRUE(ParseCapTable(file, 53, 7).empty());
}

TEST(CapTable, DamagedFilesHaveNoRecords) {
    const std::vector<std::byte> file = TableFile();
    for (size_t size = 0; size < file.size(); ++size) {
        EXPECT_TRUE(ParseCapTable(std::span(file).first(size), kAnyCapabilityClass, 7).empty());
    }
    for (size_t at = 0; at < sizeof(CapTableHeader) + 2 * sizeof(CapTableEntry); ++at) {
        std::vector<std::byte> mangled = file;
        mangled[at] ^= std::byte{0xFF};
        EXPECT_LE(ParseCapTable(mangled, 51, 7).size(), 3u);
    }
}

TEST(ModelFile, DamagedTextsHaveNoModel) {
    for (const char* text : {"", "<", "<a", "<a/>", "<a><b></a>", "no markup", "\xFF\xFE<a/>"}) {
        EXPECT_FALSE(ParseModel(text, 51)) << text;
    }
}

}  // namespace
}  // namespace mmd::cm_model_test
