#include "capability/capability_files.h"

#include <chrono>
#include <gtest/gtest.h>
#include <random>

#include "capability/model/cap_table_file.h"
#include "capability/model/model_tables.h"
#include "capability/model/use_case_model.h"
#include "capability/model_facts.h"
#include "support/loaded_settings.h"

// Reads model and table files with random changes, and judges use cases by them. Nothing may crash or hang.
// The round's number is the random seed.

namespace mmd::capability_files_test {
namespace {

constexpr std::chrono::milliseconds kTime(400);

/// Repeats the round for `kTime`, each time with another seed.
template <typename Round>
void RepeatForAWhile(Round round) {
    const auto end = std::chrono::steady_clock::now() + kTime;
    for (uint32_t number = 0; std::chrono::steady_clock::now() < end; ++number) {
        SCOPED_TRACE(number);
        std::mt19937 random(number);
        round(random);
    }
}

/// Replaces some numbers, moves a part of the text, or cuts off the end.
std::string Damage(std::string text, std::mt19937& random) {
    constexpr const char* kNumbers[] = {"0",   "-1",  "4294967295", "99999999999", "1e38", "1e-38",
                                        "nan", "0.5", "2147483648", "65536",       "",     "56"};
    const auto place = [&] { return random() % (text.size() + 1); };
    for (uint32_t changes = 1 + random() % 4; changes > 0; --changes) {
        // Find the value of an attribute after a random place.
        const size_t quote = text.find("=\"", place());
        const size_t end = quote == text.npos ? text.npos : text.find('"', quote + 2);
        if (random() % 4 != 0 && end != text.npos) {
            text.replace(quote + 2, end - quote - 2, kNumbers[random() % std::size(kNumbers)]);
        } else if (const std::string piece = text.substr(place(), random() % 200); random() % 2 == 0) {
            text.insert(place(), piece);
        } else {
            text.erase(place(), random() % 40);
        }
    }
    if (random() % 8 == 0) text.resize(place());
    return text;
}

TEST(PerformanceModelFiles, WithRandomChangesDoNotCrashTheLibrary) {
    const Settings settings;
    const GpuFacts gpu = PlainGpu(/*family=*/130, /*revision=*/20);
    ASSERT_TRUE(ParseModel(kModelText, gpu.capabilityClass));
    uint32_t accepted = 0;
    RepeatForAWhile([&](std::mt19937& random) {
        auto data = ParseModel(Damage(kModelText, random), gpu.capabilityClass);
        if (!data) return;
        // A file that was accepted is also used.
        ++accepted;
        UseCaseModel model(settings, std::move(*data));
        model.Evaluate(gpu, /*hasAllFeatures=*/random() % 2 == 0);
        model.StepDown(gpu);
        model.Evaluate(gpu, /*hasAllFeatures=*/false);
    });
    EXPECT_GT(accepted, 0u);
}

TEST(CapabilityTableFiles, WithRandomChangesDoNotCrashTheLibrary) {
    // The index: GPUs of class 37 have the use cases 0 and 1, those of class 56 only the last one. Entries
    // have the class, the first use case, an unused value, and the last use case.
    const std::vector<std::byte> whole = sim::UseCaseTable(
        {{37, 0, 0, 1}, {56, 2, 0, 2}}, {sim::PlainUseCase(), sim::PlainUseCase(), sim::PlainUseCase()});
    RepeatForAWhile([&](std::mt19937& random) {
        std::vector<std::byte> file = whole;
        for (uint32_t changes = 1 + random() % 4; changes > 0; --changes)
            // Half of the changes are made in the first 80 bytes, in header and index.
            file[random() % (random() % 2 == 0 ? 80 : file.size())] = static_cast<std::byte>(random());
        if (random() % 4 == 0) file.resize(random() % file.size());
        for (const uint32_t capabilityClass : {37u, 56u, kAnyCapabilityClass})
            // There are three use cases in all.
            EXPECT_LE(ParseCapTable(file, capabilityClass, /*subvendorId=*/7).size(), 3u);
    });
}

}  // namespace
}  // namespace mmd::capability_files_test
