#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <gtest/gtest.h>
#include <map>
#include <ranges>
#include <string>
#include <vector>

#include "mmd/video_jobs.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/scaling/picture_bed.h"

// The job table, from which tools learn the parameters, must match what the jobs really do.

namespace mmd::declared_jobs_test {
namespace {

/// A surface or a parameter in the table's text, such as "*counts of 1024 bytes". The star marks what the job
/// writes.
struct Declared {
    std::string_view name{};
    size_t count = 1;        ///< number of 32-bit values
    bool isWritten = false;  ///< it has a star
    bool isByte = false;     ///< a parameter of a single byte
};

/// Parses a list of surfaces or parameters.
std::vector<Declared> Read(std::string_view list) {
    std::vector<Declared> entries;
    for (const auto part : std::views::split(list, std::string_view(", "))) {
        std::string_view text(part.begin(), part.end());
        if (text.empty()) continue;
        Declared entry{.isWritten = text.front() == '*'};
        if (entry.isWritten) text.remove_prefix(1);
        entry.isByte = text.starts_with("byte ");
        // A number in brackets is that of several values: "reserved[11]".
        if (const size_t place = text.find('['); place != text.npos)
            std::from_chars(&text[place + 1], text.data() + text.size(), entry.count);
        entry.name = text;
        entries.push_back(entry);
    }
    return entries;
}

/// Compares the published table (`kVideoJobs`) with that by which the library checks jobs (`kJobLists`).
TEST(VideoJobTable, ListsTheParametersOfEachJob) {
    std::map<uint32_t, JobRow> rows;
    for (const std::span<const JobRow>* const list : kJobLists)
        for (const JobRow& row : *list) EXPECT_TRUE(rows.emplace(row.id.Number(), row).second);
    EXPECT_EQ(std::size(kVideoJobs), rows.size());
    for (const VideoJob& job : kVideoJobs) {
        SCOPED_TRACE(job.number);
        ASSERT_TRUE(rows.contains(job.number));
        const JobRow& row = rows[job.number];
        const std::vector<Declared> surfaces = Read(job.surfaces), words = Read(job.words);
        if (row.surfaces != JobRow::kAny) {
            EXPECT_EQ(surfaces.size(), row.surfaces);
        }
        size_t count = 0, bytes = 0;
        for (const Declared& word : words) (word.isByte ? bytes : count) += word.count;
        // Such a job has a record for each picture, which the table lists as a single parameter.
        if (row.needs.streamWords != 0) --count;
        // Parameters of single bytes share a 32-bit value.
        EXPECT_EQ(bytes != 0 ? 1 : count, row.words);
        EXPECT_EQ(bytes, row.needs.wordBytes);
        for (const JobNeeds::Memory& memory : row.needs.memory) {
            if (memory.bytes == 0) continue;
            const std::string size = std::to_string(memory.bytes) + " bytes";
            EXPECT_TRUE(surfaces[memory.surface].name.ends_with(size)) << int(memory.surface) << ": " << size;
        }
    }
}

constexpr uint32_t kWidth = 304, kHeight = 180;  // neither is a multiple of the block size

/// Valid values for a parameter that a tool recognises by its name.
std::vector<uint32_t> ValuesFor(const Declared& word) {
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
    static const std::map<std::string_view, uint32_t> kKnown{{"fromTop", 0},
                                                             {"fromBottom", kHeight},
                                                             {"fromLeft", 0},
                                                             {"fromRight", kWidth},
                                                             {"toTop", 0},
                                                             {"toBottom", kHeight},
                                                             {"toLeft", 0},
                                                             {"toRight", kWidth},
                                                             {"filter", 88},
                                                             {"across", 76},  // blocks of 4 x 4 pixels
                                                             {"down", 45},
                                                             {"width", kWidth},
                                                             {"height", kHeight},
                                                             {"smallerWidth", 152},
                                                             {"smallerHeight", 90},
                                                             {"pitch", 128},
                                                             {"float degrees", 0},
                                                             {"float hue", 0},
                                                             {"float gamma", bits(1)},
                                                             {"float conversion", 0},
                                                             {"limits", 4},
                                                             {"mostAcross", 8},
                                                             {"mostDown", 8},
                                                             {"float weights", bits(1)}};
    if (word.name == "float from[4]" || word.name == "float to[4]")
        return {0, bits(kHeight), 0, bits(kWidth)};
    const auto known = kKnown.find(word.name);
    const uint32_t value = known != kKnown.end()            ? known->second
                           : word.name.starts_with("float") ? bits(0.5f)
                                                            : 1;
    return std::vector<uint32_t>(word.count, value);
}

/// Returns the format of a surface by the first six letters of its description; NV12 if that says nothing
/// else.
SurfaceFormat FormatOf(std::string_view name) {
    static const std::map<std::string_view, SurfaceFormat> kFormats{
        {"RGB of", SurfaceFormat::RGB2101010}, {"RGB", SurfaceFormat::XRGB8888},
        {"left R", SurfaceFormat::XRGB8888},   {"right ", SurfaceFormat::XRGB8888},
        {"AYUV", SurfaceFormat::AYUV8888},     {"AYUV o", SurfaceFormat::AYUV8888},
        {"YUY2", SurfaceFormat::YUY2},         {"YUY2 s", SurfaceFormat::YUY2},
        {"YV12", SurfaceFormat::YV12},         {"P010", SurfaceFormat::P010},
        {"RGB so", SurfaceFormat::XRGB8888},   {"light", SurfaceFormat::R16G16B16A16F}};
    const auto known = kFormats.find(name.substr(0, 6));
    return known == kFormats.end() ? SurfaceFormat::NV12 : known->second;
}

/// A tool that knows nothing but the table. Jobs must not change surfaces that the table marks as inputs.
/// Jobs that write luma must not change the target's chroma either, also if the target has too few rows.
class Tool {
public:
    explicit Tool(const sim::Chip& chip) : bed_(chip) {}

    /// Runs a job on painted surfaces, checks which have changed, and returns whether the job succeeded.
    bool Run(const VideoJob& job, uint32_t targetHeight) {
        // Make the surfaces that the table describes. Buffers are large enough for any number of bytes in it.
        const bool hasMemory = job.surfaces.find("bytes") != job.surfaces.npos;
        const std::vector<Declared> declared = Read(job.surfaces);
        std::vector<OwnedSurface> owned;
        std::vector<VideoSurface*> surfaces;
        for (const Declared& surface : declared) {
            const bool isPicture = !hasMemory && surface.isWritten;
            owned.push_back(bed_.Make(hasMemory ? 512 : kWidth,
                                      hasMemory   ? 512
                                      : isPicture ? targetHeight
                                                  : kHeight,
                                      FormatOf(surface.name)));
            Paint(*owned.back());
            surfaces.push_back(owned.back().get());
        }
        // Run the job, and compare all surfaces with their contents before.
        std::vector<uint32_t> words = WordsFor(job);
        std::vector<std::vector<std::byte>> before;
        for (const OwnedSurface& surface : owned) before.push_back(BytesOf(*surface));
        const bool isDone = ExecuteJob({bed_.device, job.number, surfaces, words}) == Status::Ok;
        const bool isLuma = job.surfaces.starts_with("*luma,");
        for (size_t i = 0; i < owned.size(); ++i) {
            const std::vector<std::byte> after = BytesOf(*owned[i]);
            // The number of bytes, from the first one on, that the job may write.
            const size_t mayChange = !declared[i].isWritten ? 0
                                     : isLuma && i == 0 ? size_t{owned[i]->GetWidth()} * owned[i]->GetHeight()
                                                        : after.size();
            EXPECT_TRUE(std::equal(after.begin() + ptrdiff_t(mayChange), after.end(),
                                   before[i].begin() + ptrdiff_t(mayChange)))
                << declared[i].name;
        }
        bed_.bed.gpu.TakeFaults();  // from senseless numbers
        return isDone;
    }

    /// Runs the job with a single surface for everything. It's so small that blocks reach over its edges.
    void RunInPlace(const VideoJob& job) {
        const OwnedSurface surface = bed_.Make(8, 8, SurfaceFormat::NV12);
        const std::vector<VideoSurface*> surfaces(Read(job.surfaces).size(), surface.get());
        std::vector<uint32_t> words = WordsFor(job);
        ExecuteJob({bed_.device, job.number, surfaces, words});
        bed_.bed.gpu.TakeFaults();
    }

private:
    static std::vector<uint32_t> WordsFor(const VideoJob& job) {
        std::vector<uint32_t> words;
        for (const Declared& word : Read(job.words))
            if (!word.isByte) std::ranges::copy(ValuesFor(word), std::back_inserter(words));
        if (words.empty() && !job.words.empty()) words = {0};
        return words;
    }

    static size_t PlanesOf(const VideoSurface& surface) {
        return surface.GetFormat() == SurfaceFormat::NV12 ? 2 : 1;
    }

    void Paint(const VideoSurface& surface) {
        for (size_t plane = 0; plane < PlanesOf(surface); ++plane)
            for (uint32_t y = 0; y < surface.GetHeight() >> plane; ++y) {
                const std::span<std::byte> row = bed_.Row(surface, plane, y);
                for (size_t x = 0; x < row.size(); ++x)
                    row[x] = std::byte(60 + (x * 7 + y * 13 + x * y % 11) % 97);
            }
    }
    std::vector<std::byte> BytesOf(const VideoSurface& surface) {
        std::vector<std::byte> bytes;
        for (size_t plane = 0; plane < PlanesOf(surface); ++plane)
            for (uint32_t y = 0; y < surface.GetHeight() >> plane; ++y) {
                const std::span<std::byte> row = bed_.Row(surface, plane, y);
                bytes.insert(bytes.end(), row.begin(), row.end());
            }
        return bytes;
    }

    PictureBed bed_;
};

/// Also runs each job on targets that are too low or too small.
TEST(VideoJobTable, MarksEverySurfaceThatAJobWrites) {
    size_t done = 0;
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip141, sim::kChip143}) {
        Tool tool(chip);
        for (const VideoJob& job : kVideoJobs) {
            SCOPED_TRACE(testing::Message() << chip.family << ", job " << job.number);
            // Jobs whose parameters are records can't run with values found by name.
            if (job.words.find("Job") != job.words.npos || job.words.find("streams") != job.words.npos)
                continue;
            done += tool.Run(job, kHeight);
            tool.Run(job, kHeight / 4);
            tool.RunInPlace(job);
        }
    }
    constexpr size_t kMostOfThem = 250;  // some are refused, as a GPU lacks them or their values don't fit
    EXPECT_GT(done, kMostOfThem);
}

}  // namespace
}  // namespace mmd::declared_jobs_test
