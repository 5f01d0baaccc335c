#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <clocale>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <nlohmann/json.hpp>
#include <optional>
#include <sstream>
#include <sys/resource.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

#include "gpu/command_scope.h"
#include "gpu/instruments/gpu_timestamps.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/instruments/perf_scope.h"
#include "gpu/instruments/trace_dump.h"
#include "gpu/plane_bed.h"
#include "mmd/extension_records.h"
#include "mmd/trace_file.h"
#include "platform/machine.h"
#include "services/software_counters.h"
#include "simulator/player/clip.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/video_blitter.h"
#include "simulator/player/video_decoder.h"
#include "support/monitor_tool.h"

namespace mmd::instruments_test {
namespace {

namespace fs = std::filesystem;
using nlohmann::json;
using sim::Callback;
using Settings = std::vector<std::pair<std::string, std::string>>;

/// A temporary folder for the files of one computer.
struct Folder {
    Folder() {
        std::string name = fs::temp_directory_path() / "mmdXXXXXX";
        path = mkdtemp(name.data());
    }
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;
    ~Folder() { fs::remove_all(path); }

    std::string Read(const std::string& name) const {
        std::ostringstream text;
        text << std::ifstream(path / name, std::ios::binary).rdbuf();
        return text.str();
    }
    /// The names of the traces that begin with `beginning`, sorted.
    std::vector<std::string> Traces(const std::string& beginning) const {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(path)) {
            const std::string name = entry.path().filename();
            if (name.starts_with(beginning) && name.ends_with(".ttmm")) names.push_back(name);
        }
        std::ranges::sort(names);
        return names;
    }

    fs::path path;
};

/// A device whose performance instruments write into a folder, and report to a tool.
struct Computer {
    explicit Computer(Settings settings, const sim::Chip& chip = sim::kChip130) {
        settings.emplace_back("RealTimeMonitorPort", std::to_string(tool.Port()));
        settings.emplace_back("ThreadTracingDumpPath", folder.path.string());
        sim::HostDescription description{.chip = chip, .settings = std::move(settings)};
        description.machine.temporaryDirectory = folder.path.string() + "/";
        bed.emplace(description);
    }

    /// Submits a command of a job. Reports and traces show the job's event; those of jobs 1 to 56 have the
    /// same numbers as the jobs.
    void Draw(uint32_t job) {
        const CommandScope scope(bed->device);
        Monitor().OnJob(job);
        bed->device.MainWriter()->WriteNop();
    }
    /// The device's instruments.
    PerfMonitor& Monitor() { return bed->device.GetPerfMonitor(); }
    /// The next report that the tool has received, or null.
    json TakeReport() {
        const auto text = tool.TakeMessage();
        return text ? json::parse(*text) : json();
    }

    Folder folder;
    MonitorTool tool{MonitorMessageKind::Performance};
    std::optional<SurfaceBed> bed;
};

struct TracedMarker {
    TraceMarker kind;
    uint32_t value;
    bool operator==(const TracedMarker&) const = default;
};

/// The markers that the first shader engine has recorded. A trace file has a header, an entry for each shader
/// engine, and then the data of each engine.
std::vector<TracedMarker> MarkersOf(const std::string& file) {
    TraceFileHeader header;
    EXPECT_GE(file.size(), sizeof(header));
    std::memcpy(&header, file.data(), sizeof(header));
    EXPECT_EQ(header.magic, 0x4D4D5454u) << "TTMM";
    EXPECT_EQ(header.size, sizeof(header) + header.engines * sizeof(TraceFileEngine));
    std::vector<TraceFileEngine> engines(header.engines);
    std::memcpy(engines.data(), &file[sizeof(header)], engines.size() * sizeof(TraceFileEngine));
    EXPECT_EQ(engines.back().offset + engines.back().bytes, file.size());
    constexpr size_t kRecord = 32;  // bytes; the upper four bits of the first dword are the marker's kind
    std::vector<TracedMarker> markers;
    for (size_t at = 0; at < engines.at(0).bytes; at += kRecord) {
        uint32_t marker;
        std::memcpy(&marker, &file[engines[0].offset + at], sizeof(marker));
        markers.push_back({TraceMarker(marker >> 28), marker & 0x0FFFFFFF});
    }
    return markers;
}

/// The values of all markers of one kind.
std::vector<uint32_t> ValuesOf(const std::vector<TracedMarker>& markers, TraceMarker kind) {
    std::vector<uint32_t> values;
    for (const TracedMarker& marker : markers) {
        if (marker.kind == kind) values.push_back(marker.value);
    }
    return values;
}

// Values of the setting for traces: a file for each sequence of commands, or one for each frame.
const std::pair<std::string, std::string> kTraceSequences{"EnableThreadTracing", "1"};
const std::pair<std::string, std::string> kTraceFrames{"EnableThreadTracing", "2"};

/// Switches on all instruments.
const Settings kEverything{kTraceFrames,
                           {"ThreadTracingFrameCount", "100"},
                           {"ThreadTracingPerfCounters", "12,x34;;56"},  // anything may separate the numbers
                           {"RealTimeMonitoring", "1"},
                           {"RealTimeCacMonitoring", "1"},  // how busy the GPU is
                           {"SoftwareCounters", "2"}};      // tables of each event, besides their numbers

TEST(PerformanceInstruments, ReportsAndTracesShowTheSameWorkForEachFrame) {
    constexpr int kFrames = 3;  // with a report; one more frame sends the last one
    for (const sim::Chip& chip : kPlaneChips) {
        Computer computer(kEverything, chip);
        PerfMonitor& monitor = computer.Monitor();
        std::map<int, std::vector<uint32_t>> reported;  // the jobs of each frame
        for (int frame = 0; frame <= kFrames; ++frame) {
            monitor.BeginFrame();
            // Each frame begins with a report about the frame before.
            const json report = computer.TakeReport();
            ASSERT_TRUE(report.is_object()) << chip.family;
            EXPECT_EQ(report["id"], frame + 1);
            const json& params = report["params"];
            EXPECT_EQ(params["frame"], frame);
            EXPECT_EQ(params["completeFrame"], true);
            EXPECT_GT(params["memory"]["total"], 0);
            EXPECT_EQ(params["cac"].empty(), frame == 0)
                << "the first report only starts to measure the load";
            EXPECT_EQ(params["host"].back()["name"], "BeginFrame");
            // Work of the GPU is in the order of its times, and doesn't overlap.
            double last = 0;
            for (const json& work : params["compute"]) {
                reported[work["frame"]].push_back(work["id"]);
                EXPECT_GE(work["begin"], last);
                EXPECT_GT(work["end"], work["begin"]);
                last = work["end"];
            }
            // Two jobs, whose numbers differ in each frame.
            computer.Draw(1 + 10 * frame);
            computer.Draw(2 + 10 * frame);
            monitor.EndFrame();
            computer.bed->device.MainWriter()->SubmitCommitted();
        }
        computer.bed.reset();  // all traces are written when this returns
        // There is a trace for each frame, with the same jobs as the reports. Those of the last frame weren't
        // reported.
        const auto traces = computer.folder.Traces("mmd_solid_tt_frame=");
        ASSERT_EQ(traces.size(), kFrames + 1u) << chip.family;
        for (int frame = 0; frame < kFrames; ++frame) {
            const std::string name = traces[frame];
            EXPECT_TRUE(name.starts_with("mmd_solid_tt_frame=" + std::to_string(frame) + "_time="));
            const auto markers = MarkersOf(computer.folder.Read(name));
            EXPECT_EQ(reported[frame].size(), 2u);
            EXPECT_EQ(ValuesOf(markers, TraceMarker::SubmissionBegin), reported[frame]) << chip.family;
            EXPECT_EQ(ValuesOf(markers, TraceMarker::SubmissionEnd), reported[frame]);
            EXPECT_EQ(ValuesOf(markers, TraceMarker::EngineClock).size(), 1u);
        }
        // The software counters write a table of their numbers, and one for each counter: a heading, and a
        // row for each event, with its time and number. The last one is frame 4. The counter "Spare" isn't
        // used.
        EXPECT_TRUE(computer.folder.Read("mmd.csv").starts_with("Timestamp,Frames,Pictures\r\n"));
        const std::string frames = computer.folder.Read("CounterFrames.csv");
        EXPECT_EQ(std::ranges::count(frames, '\n'), 1 + kFrames + 1);
        EXPECT_TRUE(frames.ends_with(",4\r\n"));
        EXPECT_EQ(computer.folder.Read("CounterSpare.csv"), "Timestamp,Spare\r\n");
    }
}

/// Sets the process to German number formats, with a decimal comma.
class GermanNumbers {
public:
    GermanNumbers() {
        const std::string source = locales_.path / "source", german = locales_.path / "xx_XX";
        std::ofstream(source) << "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \".\"\ngrouping 3;3\n"
                                 "END LC_NUMERIC\n";
        // The system's character maps may not be installed.
        const std::string map = source + ".map";
        std::ofstream(map) << "CHARMAP\n<U0000>..<U007F> \\x00\nEND CHARMAP\n";
        const std::string compile =
            "localedef -c -f " + map + " -i " + source + ' ' + german + " 2>/dev/null";
        static_cast<void>(std::system(compile.c_str()));  // the compiler warns of missing parts
        setenv("LOCPATH", locales_.path.c_str(), 1);
        EXPECT_TRUE(std::setlocale(LC_NUMERIC, "xx_XX"));
    }
    GermanNumbers(const GermanNumbers&) = delete;
    GermanNumbers& operator=(const GermanNumbers&) = delete;
    ~GermanNumbers() {
        std::setlocale(LC_NUMERIC, "C");
        unsetenv("LOCPATH");
    }

private:
    Folder locales_;
};

/// A decimal comma would end the value in reports (JSON) and add a column to tables (CSV).
TEST(PerformanceInstruments, WriteDecimalPointsInEachLocale) {
    const GermanNumbers german;
    Computer computer(kEverything);
    for (int frame = 0; frame < 3; ++frame) {
        computer.Monitor().BeginFrame();
        const json host = computer.TakeReport()["params"]["host"];
        EXPECT_EQ(host.back()["timestamp"] == 0, frame == 0);  // seconds since the first report
        computer.Monitor().EndFrame();
    }
    computer.bed.reset();
    const std::string counts = computer.folder.Read("mmd.csv");
    const std::string last = counts.substr(counts.find('\n') + 1);  // timestamp, frames, pictures
    EXPECT_EQ(std::ranges::count(last, ','), 2) << last;
    EXPECT_TRUE(last.ends_with(",3,0\r\n")) << "three frames, and no decoded picture: " << last;
}

TEST(PerformanceInstruments, MeasureEachPictureOfAVideoPlayer) {
    constexpr int kPictures = 4;
    const GermanNumbers german;  // players may use the user's number formats
    const sim::Clip video = sim::OpenClip("h264_main.h264");
    const uint32_t width = video.pictures[0].width, height = video.pictures[0].height;
    const HostRect whole{0, 0, int32_t(width), int32_t(height)};
    Computer computer(kEverything);
    sim::Dx9Device& dx9 = computer.bed->dx9;
    std::optional<sim::VideoDecoder> decoder(std::in_place, dx9, video.stream, width, height);
    const auto picture = dx9.CreateSurface({.width = width, .height = height, .use = sim::Use::DecodeTarget});
    const auto window = dx9.CreateSurface({.width = width, .height = height, .format = sim::kXrgb8888});
    std::optional<sim::VideoBlitter> blitter(std::in_place, dx9, window);
    const HostVideoSample sample{.format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                 .resource = picture.resource,
                                 .source = whole,
                                 .destination = whole};

    std::map<int, std::vector<uint32_t>> reported;  // events of the GPU work in each frame
    const auto takeReport = [&] {
        const json report = computer.TakeReport();
        ASSERT_TRUE(report.is_object());
        for (const json& work : report["params"]["compute"]) reported[work["frame"]].push_back(work["id"]);
    };
    // Decode and show some pictures. Each time, the library sends a report.
    for (int frame = 0; frame < kPictures; ++frame) {
        EXPECT_EQ(decoder->Decode(picture, video.pictures[frame].buffers), 0u);
        EXPECT_EQ(blitter->Blit({sample}, {.target = whole}), 0u);
        computer.bed->device.MainWriter()->SubmitCommitted();
        takeReport();
    }
    // A further frame reports the last picture. All traces are written once the device is closed.
    computer.Monitor().BeginFrame();
    takeReport();
    decoder.reset();
    blitter.reset();
    computer.bed.reset();

    // Traces and reports have the same work for each picture.
    for (int frame = 0; frame < kPictures; ++frame) {
        const auto traces = computer.folder.Traces("mmd_solid_tt_frame=" + std::to_string(frame));
        ASSERT_EQ(traces.size(), 1u);
        EXPECT_FALSE(reported[frame].empty());
        EXPECT_EQ(ValuesOf(MarkersOf(computer.folder.Read(traces[0])), TraceMarker::SubmissionBegin),
                  reported[frame]);
    }
    const std::string pictures = computer.folder.Read("CounterPictures.csv");
    // A line for each picture below the heading. The instruments start with the first frame, one picture
    // later.
    EXPECT_EQ(std::ranges::count(pictures, '\n'), 1 + kPictures - 1) << pictures;
}

TEST(PerformanceInstruments, ReportOnlyWorkThatTheGpuHasFinished) {
    Computer computer(Settings{{"RealTimeMonitoring", "1"}});
    // Runs a frame without work, and returns the report about the time since the last one.
    const auto report = [&] {
        computer.Monitor().BeginFrame();
        json params = computer.TakeReport()["params"];
        computer.Monitor().EndFrame();
        return params;
    };
    report();  // starts the instruments
    // The GPU runs the first of three submissions before the next report, and the others later.
    sim::Gpu& gpu = computer.bed->bed.gpu;
    gpu.Hold();
    for (uint32_t job : {1u, 2u, 5000u}) {
        computer.Draw(job);
        computer.bed->device.MainWriter()->SubmitCommitted();
    }
    gpu.RunNext();
    const json first = report();
    EXPECT_EQ(first["completeFrame"], false);
    EXPECT_EQ(first["compute"].size(), 1u);
    gpu.Release();
    const json rest = report();
    EXPECT_EQ(rest["completeFrame"], true);
    ASSERT_EQ(rest["compute"].size(), 2u);
    EXPECT_FALSE(rest["compute"][0].contains("name")) << "only unknown work is named";
    EXPECT_EQ(rest["compute"][1]["name"], "Invalid") << "there is no job 5000";
    EXPECT_EQ(rest["compute"][1]["submission"], int(rest["compute"][0]["submission"]) + 1);
    // More work than the 1,024 entries that a report can have.
    for (int i = 0; i < 1100; ++i) computer.Draw(1);
    computer.bed->device.MainWriter()->SubmitCommitted();
    EXPECT_EQ(report()["compute"].size(), 1024u);
}

/// If the host drops some commands, tools still see the rest of the video.
TEST(PerformanceInstruments, ReportNoWorkThatTheHostRefused) {
    Computer computer(Settings{{"RealTimeMonitoring", "1"}});
    for (const Callback refused : {Callback::AcquireCommandBuffer, Callback::CommitCommandBuffer}) {
        computer.Monitor().BeginFrame();
        computer.TakeReport();
        computer.bed->bed.faults.Fail(refused);  // once, so only job 1 is lost
        for (const uint32_t job : {1u, 2u}) {
            computer.Draw(job);
            computer.bed->device.MainWriter()->SubmitCommitted();
        }
        computer.Monitor().BeginFrame();
        const json work = computer.TakeReport()["params"]["compute"];
        ASSERT_EQ(work.size(), 1u) << work;
        EXPECT_EQ(work[0]["id"], 2);
    }
}

TEST(PerformanceInstruments, ReportWorkWithoutAJobNumberAsInvalid) {
    Computer computer(Settings{{"RealTimeMonitoring", "1"}});
    computer.Monitor().BeginFrame();
    computer.TakeReport();
    computer.Draw(uint32_t(-1));  // this is no job's number
    computer.bed->device.MainWriter()->SubmitCommitted();
    computer.Monitor().BeginFrame();
    const json work = computer.TakeReport()["params"]["compute"];
    ASSERT_EQ(work.size(), 1u) << work;
    EXPECT_EQ(work[0]["id"], -1);
    EXPECT_EQ(work[0]["name"], "Invalid");
}

TEST(PerformanceInstruments, OneFailingInstrumentDoesntStopTheOthers) {
    Computer computer({kTraceSequences,
                       {"ThreadTracingFilters", "3;67"},  // there is no section 67
                       {"SoftwareCounters", "1"},
                       {"RealTimeMonitoring", "1"},
                       {"RealTimeMonitorIP", "-1"}});  // no valid address
    computer.Monitor().BeginFrame();
    computer.Draw(1);
    // There are timestamps, but no trace. A further device is not affected, either.
    EXPECT_TRUE(computer.Monitor().Timestamps());
    EXPECT_TRUE(computer.folder.Traces("").empty());
    GpuDevice& second = *computer.bed->bed.OpenDx9().Library();
    second.GetPerfMonitor().BeginFrame();
    EXPECT_TRUE(second.GetPerfMonitor().Timestamps());
}

TEST(PerformanceInstruments, CountTheFramesOfAllDevicesTogether) {
    Computer computer(Settings{{"SoftwareCounters", "1"}});
    GpuDevice& second = *computer.bed->bed.OpenDx9().Library();
    for (int i = 0; i < 3; ++i) computer.Monitor().BeginFrame();
    for (int i = 0; i < 4; ++i) second.GetPerfMonitor().BeginFrame();
    computer.bed.reset();
    // Rows have a time, the frames since the row before, and the pictures. One is written each second.
    std::istringstream table(computer.folder.Read("mmd.csv"));
    std::string row;
    std::getline(table, row);
    int frames = 0;
    while (std::getline(table, row)) frames += std::stoi(row.substr(row.find(',') + 1));
    EXPECT_EQ(frames, 7);
}

/// The last device may be closed on one thread while the next one is opened on another.
TEST(PerformanceInstruments, SharedCountersSurviveDevicesThatCloseAndOpenAtOnce) {
    const Folder folder;
    platform::Machine machine;
    machine.temporaryDirectory = folder.path.string();
    const platform::ScopedMachine scope(machine);
    SharedCounters counters;
    std::atomic<int> missing = 0;
    // Creates the counters and destroys them at once, unless the other thread is using them, too.
    const auto useThem = [&] {
        for (int i = 0; i < 60; ++i) missing += !counters.Get(/*listsEvents=*/false);
    };
    {
        const std::jthread other(useThem);
        useThem();
    }
    EXPECT_EQ(missing, 0);
}

/// A limit for the size of files stands for a full disk.
TEST(PerformanceInstruments, DeleteATraceFileThatDoesntFitOnTheDisk) {
    const Folder folder;
    const TraceDump dump{.header = {}, .engines = {std::vector<std::byte>(100'000)}};
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit small{.rlim_cur = 4096, .rlim_max = limit.rlim_max};  // bytes, less than the trace has
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const bool isSaved = dump.Save((folder.path / "a.ttmm").string());
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, handler);
    EXPECT_FALSE(isSaved);
    EXPECT_TRUE(fs::is_empty(folder.path));
}

/// Runs two frames, in which all instruments that are switched on measure two jobs.
void RunFrames(Computer& computer) {
    for (int frame = 0; frame < 2; ++frame) {
        computer.Monitor().BeginFrame();
        {
            const PerfScope scope(computer.bed->device, /*section=*/3);
            computer.Draw(1);
            computer.Draw(2);
        }
        computer.Monitor().EndFrame();
        computer.bed->device.MainWriter()->SubmitCommitted();
    }
}

TEST(PerformanceInstruments, SurviveEachFailingHostCallback) {
    // Count the calls of each callback, then have each of them fail once. The first twelve calls of a
    // callback are enough, as later ones repeat these.
    std::map<Callback, int> calls;
    {
        Computer computer(kEverything);
        const size_t before = computer.bed->bed.journal.calls.size();
        RunFrames(computer);
        const auto& all = computer.bed->bed.journal.calls;
        for (size_t i = before; i < all.size(); ++i) ++calls[all[i].callback];
    }
    calls.erase(Callback::QueryAllocationInfo);  // this callback can't refuse
    for (const auto& [callback, count] : calls) {
        for (int after = 0; after < std::min(count, 12); ++after) {
            SCOPED_TRACE(testing::Message() << NameOf(callback) << " after " << after);
            Computer computer(kEverything);  // fails the test if the library breaks a rule of the host
            // If the host refuses these, a lock stays or the GPU writes without a reference, which the test
            // bed would report.
            if (callback == Callback::UnlockAllocation || callback == Callback::AddAllocationRefEx)
                computer.bed->bed.onProblem = [](const std::string&) {};
            computer.bed->bed.faults.Fail(callback, /*times=*/1, after);
            RunFrames(computer);
        }
    }
}

/// Markers have the events of jobs and kernels, by which tools know them. The file's name has the last job of
/// the sequence; all kernels count as job 203.
TEST(ThreadTraces, HaveAFileForEachSequenceOfCommands) {
    for (const char* async : {"0", "1"}) {  // files are written at once, or by another thread
        Computer computer({kTraceSequences, {"ThreadTracingDumpAsync", async}});
        {
            const CommandScope scope(computer.bed->device);
            computer.Monitor().OnJob(58);      // event 57
            computer.Monitor().OnKernel(102);  // event 381
        }
        computer.Draw(283);  // this job has no event
        computer.bed.reset();
        const auto several = computer.folder.Traces("mmd_separate_tt_frame=0_sid=203_time=");
        ASSERT_EQ(several.size(), 1u);
        const std::vector<uint32_t> events{57, 381};
        EXPECT_EQ(ValuesOf(MarkersOf(computer.folder.Read(several[0])), TraceMarker::SubmissionBegin),
                  events);
        EXPECT_EQ(computer.folder.Traces("mmd_separate_tt_frame=0_sid=283_time=").size(), 1u);
    }
}

TEST(ThreadTraces, MarkTheEndOfEachSequenceOfCommands) {
    Computer computer(Settings{kTraceFrames});
    computer.Monitor().BeginFrame();
    computer.Draw(58);
    {
        const CommandScope copy(computer.bed->device);
        computer.bed->device.MainWriter()->WriteNop();
    }
    computer.Monitor().EndFrame();
    const auto names = computer.folder.Traces("mmd_solid_tt_frame=0");
    ASSERT_EQ(names.size(), 1u);
    // The event of job 58 is 57. The second sequence has no job, so it counts as part of the one before.
    const std::vector<uint32_t> ends{57, 57};
    EXPECT_EQ(ValuesOf(MarkersOf(computer.folder.Read(names[0])), TraceMarker::SubmissionEnd), ends);
}

/// Applications may compute on one thread while another one shows a video.
TEST(ThreadTraces, ContainAllMarkersOfTwoThreads) {
    constexpr int kTimes = 200;
    Computer computer(Settings{kTraceFrames});
    computer.Monitor().BeginFrame();
    {
        const std::jthread computes([&] {
            for (int i = 0; i < kTimes; ++i) computer.Draw(58);
        });
        for (int i = 0; i < kTimes; ++i) {
            const PerfMarkerScope blit(computer.bed->device);
            const PerfScope section(computer.bed->device, /*section=*/7);
        }
    }
    computer.Monitor().EndFrame();
    const auto names = computer.folder.Traces("mmd_solid_tt_frame=0");
    ASSERT_EQ(names.size(), 1u);
    const auto markers = MarkersOf(computer.folder.Read(names[0]));
    for (const TraceMarker kind :
         {TraceMarker::BlitBegin, TraceMarker::SectionEnd, TraceMarker::SubmissionEnd})
        EXPECT_EQ(ValuesOf(markers, kind).size(), kTimes);
}

TEST(ThreadTraces, ContainOnlyTheSectionsAndEventsInTheSettings) {
    // Sections can be nested. A selected one is traced with everything in it.
    Computer sections({kTraceFrames, {"ThreadTracingFilters", "3;7 12"}});
    sections.Monitor().BeginFrame();
    // The sections 3, 7 and 12 are selected, and 8 isn't. Of that one, only the inner section 12 is traced,
    // and the job in it.
    for (const uint32_t section : {7u, 8u, 3u}) {
        const PerfScope outer(sections.bed->device, section);
        const PerfScope again(sections.bed->device, section);
        const PerfScope inner(sections.bed->device, 12);
        sections.Draw(section);
    }
    sections.Monitor().EndFrame();
    auto names = sections.folder.Traces("mmd_solid_tt_frame=0");
    ASSERT_EQ(names.size(), 1u);
    auto markers = MarkersOf(sections.folder.Read(names[0]));
    EXPECT_EQ(ValuesOf(markers, TraceMarker::SubmissionBegin), (std::vector<uint32_t>{7, 8, 3}));
    EXPECT_EQ(ValuesOf(markers, TraceMarker::SectionBegin), (std::vector<uint32_t>{7, 7, 12, 12, 3, 3, 12}));

    // Without selected sections, the setting can select events. Those of the jobs 1 to 56 have the same
    // numbers.
    Computer events({kTraceFrames, {"ThreadTracingShaders", "4"}});
    events.Monitor().BeginFrame();
    for (const uint32_t event : {3u, 4u, 5u}) events.Draw(event);
    events.Monitor().EndFrame();
    names = events.folder.Traces("mmd_solid_tt_frame=0");
    ASSERT_EQ(names.size(), 1u);
    markers = MarkersOf(events.folder.Read(names[0]));
    EXPECT_EQ(ValuesOf(markers, TraceMarker::SubmissionBegin), std::vector<uint32_t>{4});
}

TEST(ThreadTraces, CoverOnlyTheFramesInTheSettings) {
    Computer computer({kTraceFrames, {"ThreadTracingFrameStart", "1"}, {"ThreadTracingFrameCount", "2"}});
    for (int frame = 0; frame < 5; ++frame) {
        computer.Monitor().BeginFrame();
        const PerfMarkerScope blit(computer.bed->device);
        computer.Draw(1);
        computer.Monitor().EndFrame();
    }
    const auto names = computer.folder.Traces("");
    ASSERT_EQ(names.size(), 2u);
    EXPECT_TRUE(names[0].starts_with("mmd_solid_tt_frame=1_"));
    EXPECT_TRUE(names[1].starts_with("mmd_solid_tt_frame=2_"));
    computer.Monitor().BeginFrame();  // the device may be closed at any time
    computer.Draw(1);
}

/// A server that listens at the port of trace hosts. Each process has an address of its own, made of its id,
/// so that several tests can run at the same time.
class TraceHost {
public:
    TraceHost() {
        sockaddr_in place{};
        place.sin_family = AF_INET;
        place.sin_port = htons(kTraceHostPort);
        inet_aton(address.c_str(), &place.sin_addr);
        const int on = 1;
        setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
        EXPECT_EQ(bind(listener_, reinterpret_cast<const sockaddr*>(&place), sizeof(place)), 0);
        EXPECT_EQ(listen(listener_, 1), 0);
    }
    TraceHost(const TraceHost&) = delete;
    TraceHost& operator=(const TraceHost&) = delete;
    ~TraceHost() { close(listener_); }

    int Accept() const { return accept(listener_, nullptr, nullptr); }

    const std::string address = "127." + std::to_string(getpid() >> 16 & 0xFF) + '.' +
                                std::to_string(getpid() >> 8 & 0xFF) + '.' + std::to_string(getpid() & 0xFF);

private:
    const int listener_ = socket(AF_INET, SOCK_STREAM, 0);
};

TEST(ThreadTraces, AreSentToATraceHostInsteadOfFiles) {
    const TraceHost host;
    {
        Computer computer({kTraceSequences, {"ThreadTracingHostAddress", host.address}});
        computer.Draw(1);
        EXPECT_TRUE(computer.folder.Traces("").empty());
    }
    // The host receives the size of the file, and then the file.
    const int peer = host.Accept();
    uint32_t size = 0;
    ASSERT_EQ(recv(peer, &size, sizeof(size), MSG_WAITALL), ssize_t{sizeof(size)});
    std::string file(size, '\0');
    EXPECT_EQ(recv(peer, file.data(), size, MSG_WAITALL), ssize_t(size));
    EXPECT_EQ(ValuesOf(MarkersOf(file), TraceMarker::SubmissionBegin), std::vector<uint32_t>{1});
    close(peer);
}

TEST(ThreadTraces, AreWrittenToFilesAfterTheTraceHostDisconnects) {
    const TraceHost host;
    Computer computer({kTraceSequences,
                       {"ThreadTracingDumpAsync", "0"},  // files are complete when `Draw` returns
                       {"ThreadTracingHostAddress", host.address}});
    computer.Draw(1);  // this trace is sent
    close(host.Accept());
    for (int i = 0; i < 4; ++i) computer.Draw(1);
    EXPECT_GE(computer.folder.Traces("").size(), 3u) << "the system may accept one after the host has closed";
}

}  // namespace
}  // namespace mmd::instruments_test
