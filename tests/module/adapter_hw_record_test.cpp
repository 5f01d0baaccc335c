#include "module/adapter_hw_record.h"

#include <gtest/gtest.h>
#include <vector>

#include "mmd/adapter_fields.h"
#include "simulator/host/adapter_records.h"

namespace mmd::adapter_hw_record_test {
namespace {

/// The two records in which a host describes a GPU. `SetEngines` lists the host's numbers of its engines.
struct HostRecords {
    HostAdapterRecordA a;
    HostAdapterRecordB b;

    explicit HostRecords(const sim::HostDescription& description)
        : a(sim::MakeAdapterRecordA(description)), b(sim::MakeAdapterRecordB(description)) {}

    void SetEngines(const std::vector<uint8_t>& engines) {
        constexpr size_t kMost = 64;  // unused entries are 0
        for (size_t i = 0; i < kMost; ++i)
            adapter_b::kEngines[i].Put(b, i < engines.size() ? engines[i] : uint8_t{0});
    }
    AdapterHwRecord Build() const {
        EngineIdTable engines;
        return BuildHwRecord(a, b, engines);
    }
};

// Offsets in the host's second record: the number of display pipes, their descriptions of 32 bytes each, and
// two values for each engine in the list, which are 1 for a usable engine.
constexpr size_t kPipeCount = 0x36EC, kPipes = 0x366C, kPipeBytes = 32, kEngineInstances = 0x318C;

TEST(GpuHardwareRecord, ContainsMemorySizeAndShaderUnitsOfEachGpuFamily) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        const AdapterHwRecord record = HostRecords({.chip = chip}).Build();
        EXPECT_EQ(record.familyId, chip.family);
        EXPECT_EQ(record.revisionId, chip.revision);
        // The simulated host describes each GPU with 4 GiB of memory and 16 compute units.
        EXPECT_EQ(record.memorySize, uint64_t{4} << 30);
        EXPECT_EQ(record.activeUnitCount, 16u);
        EXPECT_EQ(record.shaderEngines, chip.shaderEngines);
        EXPECT_EQ(record.shaderArrays, chip.arraysPerEngine);
    }
}

/// Fields with a number in their names are only stored, as just the host knows their meaning.
TEST(GpuHardwareRecord, ReadsTheHostsFieldsAtTheOffsetsOfEachGpuFamily) {
    struct Case {
        uint32_t family;
        uint32_t secondRasterState, word35;
        uint32_t firstSecondMask;  // first value of `secondUnitMasks`
        size_t macroTileModes;     // how many there are
        bool flag357, hasSwizzleModes;
        uint32_t word111;
    };
    // Families up to 140 get 1 to 4, and later ones 20, 30 and 5 from other offsets. Fields that a family
    // doesn't have stay 0.
    constexpr Case kCases[] = {
        {110, 0, 2, 0, 0, true, false, 0},    {120, 1, 2, 3, 16, true, false, 0},
        {135, 1, 2, 3, 16, true, false, 0},   {141, 1, 20, 30, 16, false, true, 5},
        {146, 1, 20, 30, 16, false, true, 5},
    };
    HostRecords host({});
    // Offsets in the host's second record. First those of families up to 140, then those of later ones.
    constexpr size_t kSecondRasterState = 0xD14, kWord35 = 0xD28, kShaderUnits = 0xCA8, kFlags = 0xD2C;
    constexpr size_t kLaterWord35 = 0xC40, kLaterShaderUnits = 0xC20, kLaterFlags = 0xC44;
    host.b.Put(kSecondRasterState, 1u);
    host.b.Put(kWord35, 2u);
    host.b.Put(kShaderUnits, 3u);
    host.b.Put(kFlags, 4u);
    host.b.Put(kLaterWord35, 20u);
    host.b.Put(kLaterShaderUnits, 30u);
    host.b.Put(kLaterFlags, 5u << 6);  // `hwWord111` begins at bit 6
    for (const Case& expected : kCases) {
        SCOPED_TRACE(expected.family);
        adapter_a::kFamily.Put(host.a, expected.family);
        const AdapterHwRecord record = host.Build();
        EXPECT_EQ(record.unitMasks[0][0], 3u);
        EXPECT_EQ(record.secondRasterState, expected.secondRasterState);
        EXPECT_EQ(record.hwWord35, expected.word35);
        EXPECT_EQ(record.secondUnitMasks[0], expected.firstSecondMask);
        EXPECT_EQ(record.macroTileModeCount, expected.macroTileModes);
        EXPECT_EQ(record.hwFlag357, expected.flag357);
        EXPECT_EQ(record.hasSwizzleModes, expected.hasSwizzleModes);
        EXPECT_EQ(record.hwWord111, expected.word111);
        EXPECT_EQ(record.shaderEngines, 0u) << "the host marks the shader engines as not valid";
    }
}

TEST(GpuHardwareRecord, TakesTheLargerOfTwoReportedMemorySizes) {
    HostRecords host({.visibleMemory = 1, .hiddenMemory = 2});  // bytes in the second record
    adapter_a::kMemoryBytes.Put(host.a, 0x80000000u);
    EXPECT_EQ(host.Build().memorySize, 0x80000000u);
}

TEST(GpuEngineTable, AssignsTheHostsEnginesToTheirKindsAndDisplayPipes) {
    struct Pipe {
        uint32_t missing;   ///< bits of the engines that the display pipe lacks
        uint32_t encoders;  ///< a bit for each of its encoders
    };
    struct Case {
        std::vector<uint8_t> list;  ///< the host's numbers of the GPU's engines
        /// An `EngineKind`, and the host's number of the engine that serves it.
        std::vector<std::pair<size_t, uint32_t>> hostEngines;
        Pipe first, second;           ///< display pipes
        int32_t decodeInstance = -1;  ///< the pipe whose decoder is used; -1: none, or a newer decoder
        bool combinedCores = false;   ///< whether there are engines that both decode and encode
    };
    // Engines that a pipe may lack. `kEncoder` stands for the newer encoders only.
    constexpr uint32_t kDecoder = DisplayPipe::kDecoder;
    constexpr uint32_t kEncoder = DisplayPipe::kEncoder;
    constexpr uint32_t kJpeg = DisplayPipe::kJpegDecoder;
    constexpr uint32_t kAll = kDecoder | kEncoder | kJpeg;
    // Numbers of `EngineKind`.
    constexpr size_t kDecode = 1, kFastEncode = 5, kJpegDecode = 8, kDecodeAndEncode = 12,
                     kSecondDecodeAndEncode = 13, kNewEncode = 14, kNewDecode = 18, kOtherNewEncode = 21;
    constexpr uint32_t kNone = 49;  // the host's number for no engine
    const Case cases[] = {
        // Without engines, all kinds have their usual numbers.
        {.list = {},
         .hostEngines = {{kDecode, kNone}, {kJpegDecode, kNone}, {kDecodeAndEncode, 22}, {kNewDecode, 28}},
         .first = {kAll, 0},
         .second = {kAll, 0}},
        // The decoders of both pipes: the last one in the list is used.
        {.list = {3, 35},
         .hostEngines = {{kDecode, 35}},
         .first = {kEncoder | kJpeg, 0},
         .second = {kEncoder | kJpeg, 0},
         .decodeInstance = 1},
        // A decoder, a JPEG decoder and two encoders of the first pipe.
        {.list = {3, 20, 22, 23},
         .hostEngines =
             {{kDecode, 3}, {kJpegDecode, 20}, {kDecodeAndEncode, 22}, {kSecondDecodeAndEncode, 23}},
         .first = {kEncoder, 3},
         .second = {kAll, 0},
         .decodeInstance = 0},
        // Encoder 36 serves both kinds, and counts on both pipes, unless encoder 23 comes before it.
        {.list = {22, 36},
         .hostEngines = {{kDecodeAndEncode, 36}, {kSecondDecodeAndEncode, 36}},
         .first = {kAll, 1},
         .second = {kAll, 1}},
        {.list = {23, 36, 37},
         .hostEngines = {{kDecodeAndEncode, 36}, {kSecondDecodeAndEncode, 37}},
         .first = {kAll, 3},
         .second = {kAll, 2}},
        // Newer decoders of both pipes, and a JPEG decoder for each.
        {.list = {28, 44, 29, 38},
         .hostEngines = {{kJpegDecode, 38}, {kNewDecode, 28}},
         .first = {kEncoder, 0},
         .second = {kEncoder, 0}},
        // Three newer encoders on each pipe.
        {.list = {30, 31, 32, 45, 46, 47},
         .hostEngines = {{kNewEncode, 30},
                         {kNewEncode + 1, 31},
                         {kNewEncode + 2, 32},
                         {kOtherNewEncode, 45},
                         {kOtherNewEncode + 1, 46},
                         {kOtherNewEncode + 2, 47}},
         .first = {kDecoder | kJpeg, 7},
         .second = {kDecoder | kJpeg, 7}},
        // Engines 41 and 48 decode and encode. Their encoders have the numbers 61 to 63, and a bit of their
        // own.
        {.list = {10, 41},
         .hostEngines = {{kFastEncode, 10},
                         {kNewEncode, 61},
                         {kNewEncode + 1, 62},
                         {kNewEncode + 2, 63},
                         {kNewDecode, 41}},
         .first = {kJpeg, 8},
         .second = {kAll, 0},
         .combinedCores = true},
        {.list = {41, 48},
         .hostEngines = {{kNewDecode, 48}},
         .first = {kJpeg, 8},
         .second = {kJpeg, 8},
         .combinedCores = true},
    };
    HostRecords host({});
    host.b.Put(kPipeCount, 2u);
    for (const Case& expected : cases) {
        SCOPED_TRACE(testing::PrintToString(expected.list));
        host.SetEngines(expected.list);
        EngineIdTable engines;
        const AdapterHwRecord record = BuildHwRecord(host.a, host.b, engines);
        for (const auto& [kind, id] : expected.hostEngines) EXPECT_EQ(record.hostEngines[kind], id) << kind;
        EXPECT_EQ(record.pipes[0].missing, expected.first.missing);
        EXPECT_EQ(record.pipes[0].encoders, expected.first.encoders);
        EXPECT_EQ(record.pipes[1].missing, expected.second.missing);
        EXPECT_EQ(record.pipes[1].encoders, expected.second.encoders);
        EXPECT_EQ(record.decodeInstance, expected.decodeInstance);
        EXPECT_EQ(record.hasDecodeEncodeCores, expected.combinedCores);
    }
}

/// All adapters of a process share the table, which learns from the first one which engine decodes.
TEST(GpuEngineTable, ReportsTheDecodeEngineOnlyFromTheSecondAdapterOn) {
    constexpr size_t kDecode = 1;  // number of `EngineKind`
    HostRecords host({.chip = sim::kChip130});
    EngineIdTable engines;
    EXPECT_FALSE(BuildHwRecord(host.a, host.b, engines).enginePresent[kDecode]);
    EXPECT_TRUE(BuildHwRecord(host.a, host.b, engines).enginePresent[kDecode]);

    // The host lists the engine, but only one of its two values says that it is usable.
    host.b.Put(kEngineInstances + 4, 0u);
    EXPECT_FALSE(BuildHwRecord(host.a, host.b, engines).enginePresent[kDecode]);
}

/// The shared table starts again when an adapter has another GPU than the one before. So each adapter here
/// gets the same engines as the first one of a process does.
TEST(GpuEngineTable, DoesNotMixTheEnginesOfTwoGpus) {
    const HostRecords one({.chip = sim::kChip143}), other({.chip = sim::kChip146});
    EngineIdTable engines;
    for (const HostRecords* const gpu : {&one, &other, &one}) {
        const AdapterHwRecord alone = gpu->Build();  // with a new table
        const AdapterHwRecord record = BuildHwRecord(gpu->a, gpu->b, engines);
        EXPECT_EQ(record.hostEngines, alone.hostEngines) << record.familyId;
        EXPECT_EQ(record.enginePresent, alone.enginePresent) << record.familyId;
    }
}

TEST(GpuHardwareRecord, ContainsNoDisplayPipesWhenTheHostReportsMoreThanFour) {
    HostRecords host({});
    constexpr uint32_t kType = 7;  // any value; it's the first one of a pipe's description
    host.b.Put(kPipes + kPipeBytes * 3, kType);
    host.b.Put(kPipeCount, 4u);
    EXPECT_EQ(host.Build().pipes[3].type, kType);
    host.b.Put(kPipeCount, 5u);
    const AdapterHwRecord record = host.Build();
    EXPECT_EQ(record.pipeCount, 5u);
    EXPECT_EQ(record.pipes[0].type, 0u);
}

}  // namespace
}  // namespace mmd::adapter_hw_record_test
