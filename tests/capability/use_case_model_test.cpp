#include "capability/model/use_case_model.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

#include "capability/model/cap_table_file.h"
#include "capability/model/class_rules.h"
#include "capability/model/model_tables.h"
#include "capability_files.h"
#include "engine_computer.h"
#include "model_facts.h"
#include "support/loaded_settings.h"

namespace mmd::use_case_model_test {
namespace {

// A model evaluates which use cases a GPU is fast enough for. Each is a `CapabilityRecord`: the features that
// run for certain streams, and the clocks that they need. `PlainGpu` has 8 units at 800 MHz, GDDR5, and a
// display of 1920 x 1080.

TEST(GpuCapabilityModel, ListsOnlyUseCasesWithinTheGpusClocks) {
    const Settings settings;
    for (const auto& [family, revision] : {std::pair{120u, 20u}, {125u, 1u}, {130u, 20u}, {135u, 1u}}) {
        SCOPED_TRACE(family);
        const GpuFacts fast = PlainGpu(family, revision);
        GpuFacts slow = fast;
        slow.sustainableClocks->engine /= 4;
        auto model = UseCaseModel::Load(settings, fast.capabilityClass);
        ASSERT_TRUE(model);
        ASSERT_TRUE(model->Evaluate(fast, /*hasAllFeatures=*/false));
        const size_t useCases = model->Records().size();
        for (const CapabilityRecord& record : model->Records()) {
            EXPECT_LE(record.mode.engineClockMHz, 800u) << "the GPU's clock";
        }
        // The result doesn't depend on earlier evaluations.
        model->Evaluate(slow, /*hasAllFeatures=*/false);
        ASSERT_TRUE(model->Evaluate(fast, /*hasAllFeatures=*/false));
        EXPECT_EQ(model->Records().size(), useCases);
    }
}

/// Only interlaced streams include the cost of deinterlacing, and each use case stays within its share of a
/// picture's time.
TEST(GpuCapabilityModel, SelectsFeaturesWithinTheTimeBudgetOfAPicture) {
    const Settings settings;
    constexpr float kUnset = -1;
    for (const float budget : {kUnset, 20.f, 100.f}) {  // percent
        GpuFacts gpu = PlainGpu(120, 20);
        gpu.discreteBudget = budget;
        auto model = UseCaseModel::Load(settings, gpu.capabilityClass);
        ASSERT_TRUE(model && model->Evaluate(gpu, /*hasAllFeatures=*/false));
        // The share of a picture's time that features may take. Only values from 1 to 99 % replace the usual
        // 85 %.
        const double part = budget == 20 ? 0.2 : 0.85;
        double longest = 0;  // share of a picture's time that the most expensive use case takes
        for (const CapabilityRecord& record : model->Records()) {
            // Skips basic use cases, those on battery, and those with two decoded streams, which have fixed
            // features.
            const uint32_t kind = record.mode.recordKind;
            if (kind == RecordKind::Basic || kind > RecordKind::ComposedUhd) continue;
            const bool isInterlaced =
                kind == RecordKind::HdInterlaced || kind == RecordKind::SdInterlaced ||
                (kind >= RecordKind::TwoComposedHdInterlaced && kind <= RecordKind::ComposedHdInterlaced);
            EXPECT_EQ(record.features.deinterlace != 0, isInterlaced) << kind;
            // Deinterlaced and interpolated videos have 60 frames a second, all others 24.
            const double rate = isInterlaced || record.features.frameRateConv != 0 ? 60 : 24;
            longest = std::max(longest, record.features.levelCost * rate);
        }
        EXPECT_LE(longest, part * 1.0001) << "rounded";
        EXPECT_GT(longest, part * 0.5) << "the share is used, not just kept";
    }
}

TEST(GpuCapabilityModel, NeverRaisesFeatureLevelsWhenSteppingDown) {
    const Settings settings;
    GpuFacts gpu = PlainGpu(135, 1);
    gpu.memorySpeed = 0;    // not reported, so the memory doesn't count as fast
    gpu.playbackLevel = 3;  // the power scheme for the best video quality
    auto model = UseCaseModel::Load(settings, gpu.capabilityClass);
    ASSERT_TRUE(model && model->Evaluate(gpu, /*hasAllFeatures=*/false));
    // Each step down makes features cheaper, as after the GPU was throttled.
    constexpr int kMoreThanThereAreLevels = 12;
    for (int step = 0; step < kMoreThanThereAreLevels; ++step) {
        const std::vector<CapabilityRecord> before(model->Records().begin(), model->Records().end());
        model->StepDown(gpu);
        ASSERT_EQ(model->Records().size(), before.size());
        for (size_t i = 0; i < before.size(); ++i) {
            const FeaturePart &now = model->Records()[i].features, &earlier = before[i].features;
            EXPECT_LE(now.deinterlace, earlier.deinterlace);
            EXPECT_LE(now.denoise, earlier.denoise);
            EXPECT_LE(now.detailEnhance, earlier.detailEnhance);
        }
    }
}

/// The shaders' measured times leave enough slow memory bandwidth for other features.
TEST(GpuCapabilityModel, AllowsArtifactRemovalWithSlowMemory) {
    const Settings settings;
    GpuFacts gpu = PlainGpu(125, 129);
    constexpr uint32_t kDdr3 = 2;
    gpu.memoryKind = kDdr3;
    gpu.currentClocks->memory = 80000;  // 800 MHz
    auto model = UseCaseModel::Load(settings, gpu.capabilityClass);
    ASSERT_TRUE(model && model->Evaluate(gpu, /*hasAllFeatures=*/false));
    constexpr uint32_t kKind = RecordKind::ComposedHdInterlaced;
    const auto film = std::ranges::find(model->Records(), kKind,
                                        [](const CapabilityRecord& each) { return each.mode.recordKind; });
    ASSERT_NE(film, model->Records().end());
    EXPECT_EQ(film->features.comprArtifRemov, 1u);
}

/// Times on a GPU with 8 units at 800 MHz and a high memory bandwidth.
TEST(GpuSpeedEstimate, PredictsTimesOfShadersAndKernels) {
    constexpr double kCycle = 1 / 800e6, kSetup = 7400;  // seconds, and cycles
    struct Case {
        const char* what;
        ModelPass pass;
        double cycles;  ///< of the shader units, until the pass is done
    };
    // Each unit runs 64 operations or 4 texture reads in a cycle. A shader needs 7,400 cycles before it
    // begins. The groups of a kernel are spread over the units, and one that is alone on its unit needs four
    // cycles for each operation.
    const ModelExtent tenPixels{.fixed = 10}, wholeDisplay{.perLargestDisplay = 1};
    const Case cases[] = {
        // 10 pixels * 5120 operations / (8 units * 64)
        {"a few pixels on all units", {.target = tenPixels, .aluOps = 5120}, 100 + kSetup},
        // A pixel in each cycle.
        {"the whole display", {.target = wholeDisplay, .aluOps = 512}, 1920 * 1080 + kSetup},
        {"textures", {.target = wholeDisplay, .textureOps = 32}, 1920 * 1080 + kSetup},
        {"nothing to draw", {.aluOps = 512}, 0},
        // 100 groups on 8 units take 13 rounds of 10 cycles.
        {"groups in rounds", {.isKernel = true, .groups = 100, .groupSize = 64, .aluOps = 10}, 130},
        // 64 * 10 reads / 4
        {"textures of a group", {.isKernel = true, .groups = 8, .groupSize = 64, .textureOps = 10}, 160},
        {"textures at half the speed",
         {.isKernel = true, .groups = 8, .groupSize = 64, .textureOps = 10, .aluEfficiency = 0.5},
         320},
        {"alone on its unit",
         {.isKernel = true, .groups = 8, .groupSize = 1, .aluOps = 100, .registers = 256},
         400},
    };
    const auto hardware = GpuSpeed::Make(PlainGpu(130, 20), Settings(), /*hasPowerFloor=*/false);
    ASSERT_TRUE(hardware);
    for (const auto& [what, pass, cycles] : cases)
        EXPECT_NEAR(hardware->CostOf(pass).time / kCycle, cycles, 1e-3 * cycles) << what;
    EXPECT_FALSE(std::isfinite(hardware->CostOf(ModelPass{.isKernel = true}).time)) << "no groups";
}

/// Some small GPUs of one class only decode, except on 64-bit systems.
TEST(GpuClassRules, DisableNoiseReductionOnSome32BitSystems) {
    const Settings settings;
    GpuFacts gpu = PlainGpu(125, 129);
    gpu.deviceId = 38995;      // one of these GPUs
    gpu.systemGeneration = 5;  // the first one with this rule
    for (const bool is64Bit : {false, true}) {
        gpu.is64Bit = is64Bit;
        CapabilityRecord record;
        record.features.denoise = 1;
        ClassRules(gpu.capabilityClass, gpu, settings).AdjustSupported(record);
        EXPECT_EQ(record.features.denoise, is64Bit);
        EXPECT_EQ(record.mode.usable, is64Bit);
    }
}

TEST(GpuClassRules, EnableDemoModeIfWebSitesAreConfigured) {
    // With such sites, the GPU gets all modes of the demonstration and the newer ones of stabilisation,
    // unless it is a small one, or already has either feature.
    constexpr uint32_t kClass = 58, kSmallRevision = 100;
    // Modes as bits: what the demonstration improves, and both newer ones of stabilisation.
    constexpr uint32_t kWhole = 1, kWholeAndHalf = 3, kNewerModes = 6;
    struct Case {
        const char* setting;
        uint32_t revision, given;  ///< revision of the GPU, and modes of the demonstration that it had before
        uint32_t demo, shake;      ///< modes of the demonstration and of stabilisation that it gets
    };
    for (const auto& [setting, revision, given, demo, shake] :
         {Case{"url0", 20, 0, kWholeAndHalf, kNewerModes},  // "url0" is the first of these sites
          {"url0", 20, kWhole, kWhole, 0},
          {"url0", kSmallRevision, 0, 0, 0},
          {"Denoise", 20, 0, 0, 0}}) {
        const Settings settings = LoadedSettings({{setting, "1"}});
        const GpuFacts gpu = PlainGpu(130, revision);
        CapabilityRecord record;
        record.features.demoMode = given;
        record.features.cameraShake = 0;
        ClassRules(kClass, gpu, settings).AdjustSupported(record);
        EXPECT_EQ(record.features.demoMode, demo) << setting << revision;
        EXPECT_EQ(record.features.cameraShake, shake) << setting << revision;
    }
}

/// A table with two records for class 51, of which the second one is only for the board vendor 7, and one
/// record for class 52. The latter has 300 MHz. The entry of a class has the indices of its first and last
/// record.
std::vector<std::byte> SmallTable() {
    std::vector<CapabilityRecord> records(3);
    for (uint32_t i = 0; i < 3; ++i) records[i].mode.engineClockMHz = 100 * (i + 1);
    records[1].mode.subvendorId = 7;
    return sim::UseCaseTable({{.capabilityClass = 51, .first = 0, .unused8 = 0, .last = 1},
                              {.capabilityClass = 52, .first = 2, .unused8 = 0, .last = 2}},
                             records);
}

TEST(CapabilityTableFile, ReturnsRecordsForGpuClassAndBoardVendor) {
    const std::vector<std::byte> file = SmallTable();
    // The arguments are the class and the vendor. Vendor 8 has no record of its own.
    EXPECT_EQ(ParseCapTable(file, 51, 7).size(), 2u);
    EXPECT_EQ(ParseCapTable(file, 51, 8).size(), 1u);
    ASSERT_EQ(ParseCapTable(file, 52, 8).size(), 1u);
    EXPECT_EQ(ParseCapTable(file, 52, 8)[0].mode.engineClockMHz, 300u);
    EXPECT_EQ(ParseCapTable(file, kAnyCapabilityClass, 7).size(), 3u);
    EXPECT_TRUE(ParseCapTable(file, 53, 7).empty());
}

TEST(CapabilityTableFile, ReturnsNoRecordsIfTruncated) {
    const std::vector<std::byte> file = SmallTable();
    for (size_t size = 0; size < file.size(); ++size) {
        EXPECT_TRUE(ParseCapTable(std::span(file).first(size), kAnyCapabilityClass, 7).empty());
    }
    // A wrong byte in the header or in an entry may change which records are found, but not add any.
    for (size_t at = 0; at < sizeof(CapTableHeader) + 2 * sizeof(CapTableEntry); ++at) {
        std::vector<std::byte> mangled = file;
        mangled[at] ^= std::byte{0xFF};
        EXPECT_LE(ParseCapTable(mangled, 51, 7).size(), 3u);
    }
}

TEST(CapabilityModelFile, IsRejectedIfMalformedOrTruncated) {
    for (const char* text : {"", "<", "<a", "<a/>", "<a><b></a>", "no markup", "\xFF\xFE<a/>"}) {
        EXPECT_FALSE(ParseModel(text, 51)) << text;
    }
    const std::string_view whole = kModelText;  // a model for GPUs of class 56
    EXPECT_TRUE(ParseModel(whole, 56));
    EXPECT_FALSE(ParseModel(whole, 55)) << "a model for another class of GPUs";
    for (size_t size = 0; size < whole.size(); ++size) EXPECT_FALSE(ParseModel(whole.substr(0, size), 56));
}

/// In model files, "-1" allows everything.
TEST(CapabilityModelFile, ReadsMinusOneAsAllBitsSet) {
    std::string text = kModelText;
    const std::string_view classes = "decode=\"1073741823\"";
    text.replace(text.find(classes), classes.size(), "decode=\"-1\"");
    const auto model = ParseModel(text, 56);
    ASSERT_TRUE(model);
    EXPECT_EQ(model->ceilings.front().features.decode, 0xFFFFFFFF);
}

/// Whatever the files contain, an adapter can be opened and decode. Without use cases, no feature runs.
TEST(CapabilityFiles, DoNotPreventDecodingIfDamaged) {
    const std::string folder = testing::TempDir() + "capability_files_" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(folder);
    // For the first GPU, a table of use cases with a single one for its class. For the second one, a model,
    // from which the library calculates them.
    const auto table = sim::UseCaseTable({{.capabilityClass = 37, .first = 0, .unused8 = 0, .last = 0}},
                                         {sim::PlainUseCase()});
    const auto model = std::as_bytes(std::span(kModelText, sizeof(kModelText) - 1));

    struct Case {
        sim::Chip chip;
        const char* file;                  ///< name that the library looks for
        std::span<const std::byte> whole;  ///< valid contents
        uint32_t deinterlacing;            ///< method that runs with these
    };
    for (const Case& c : {Case{sim::kChip110, "oxqumd6a.cap", table, deint::kEdgeAdaptive},
                          Case{sim::ChipFor(130, 20), "oxqumd6a.xml", model, deint::kEdgeAdaptive}}) {
        // Decodes and shows an interlaced video with such a file, and returns the method of deinterlacing.
        const auto deinterlacingWith = [&](std::span<const std::byte> content) {
            std::ofstream(c.file, std::ios::binary)
                .write(reinterpret_cast<const char*>(content.data()), static_cast<long>(content.size()));
            sim::HostDescription description{.chip = c.chip};
            // The setting replaces the library's own model by that of the file. Family 110 has no model.
            if (c.chip.family != 110) description.settings = {{"Cm_UseCM2", "2"}};
            description.machine.systemDirectory = folder;
            EngineComputer computer(description);
            EXPECT_EQ(computer.manager.RegisterDecodeStream(computer.device, kFilm, 1), Status::Ok);
            computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kFiveFields));
            return computer.manager.QueryCurrent(VqFeature::Deinterlace);
        };
        EXPECT_EQ(deinterlacingWith(c.whole), c.deinterlacing) << c.file;
        // Cuts the file off, and changes a byte, at about 20 places.
        for (size_t at = 0; at < c.whole.size(); at += 1 + c.whole.size() / 20) {
            EXPECT_EQ(deinterlacingWith(c.whole.first(at)), 0u) << at;
            std::vector<std::byte> damaged(c.whole.begin(), c.whole.end());
            damaged[at] ^= std::byte{0x55};
            deinterlacingWith(damaged);
        }
    }
    std::filesystem::current_path(before);
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace mmd::use_case_model_test
