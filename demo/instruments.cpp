/*
 * Runs three frames on a simulated device whose settings switch on monitoring, counters and thread
 * tracing, then prints what came of it. The listener has to exist first, because the number of its
 * port goes into the settings. The frames run in a block of their own, so the testbed is gone
 * before the files are read. The socket holds the reports that arrive meanwhile, and they are read
 * only afterwards.
 */
#include "instruments.h"

#include <arpa/inet.h>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <netinet/in.h>
#include <set>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

#include "gpu/command_scope.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "mmd/monitor_protocol.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace {

/// Listens for the library's reports on a port of its own.
class Listener {
public:
    // The port in `place` stays 0, which lets the system choose a free one. `getsockname` then
    // tells which it chose. Binding to the loopback address keeps out datagrams from other
    // computers.
    Listener() : socket_(socket(AF_INET, SOCK_DGRAM, 0)) {
        sockaddr_in place{};
        place.sin_family = AF_INET;
        place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof(place);
        bind(socket_, reinterpret_cast<sockaddr*>(&place), size);
        getsockname(socket_, reinterpret_cast<sockaddr*>(&place), &size);
        port = ntohs(place.sin_port);
    }
    // A copy would close the same descriptor a second time.
    Listener(const Listener&) = delete;
    Listener& operator=(const Listener&) = delete;
    ~Listener() { close(socket_); }

    /// The last report that has arrived.
    std::string TakeLast() {
        // Empties the socket without waiting, and returns an empty string if nothing has arrived.
        // A datagram with index 0 begins a new report and drops the text before it; others
        // continue the text.
        std::string report;
        std::array<std::byte, 2048> datagram;
        // Lives outside the loop, because the key runs on from one datagram of a report to the
        // next.
        mmd::MonitorScramble scramble;
        while (recv(socket_, datagram.data(), datagram.size(), MSG_DONTWAIT) > 0) {
            mmd::MonitorDatagramHeader header;
            std::memcpy(&header, datagram.data(), sizeof(header));
            if (header.index == 0) {
                report.clear();
                scramble = mmd::MonitorScrambleOf(mmd::MonitorMessageKind::Performance);
            }
            // Each word has a key of its own, larger by `step` than the one before. XOR with the
            // same key restores the word.
            for (uint32_t at = 0; at < header.bytes; at += sizeof(uint32_t), scramble.key += scramble.step) {
                uint32_t word;
                std::memcpy(&word, &datagram[sizeof(header) + at], sizeof(word));
                word ^= scramble.key;
                std::memcpy(&datagram[sizeof(header) + at], &word, sizeof(word));
            }
            report.append(reinterpret_cast<const char*>(&datagram[sizeof(header)]), header.bytes);
        }
        return report;
    }

    uint16_t port = 0;

private:
    const int socket_;
};

}  // namespace

void ShowInstruments(const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder);
    Listener tool;
    sim::HostDescription description{.settings = {{"RealTimeMonitoring", "1"},
                                                  {"RealTimeMonitorPort", std::to_string(tool.port)},
                                                  {"SoftwareCounters", "1"},
                                                  {"EnableThreadTracing", "2"},
                                                  {"ThreadTracingFrameCount", "3"},
                                                  {"ThreadTracingDumpPath", folder.string() + "/"}}};
    description.machine.temporaryDirectory = folder.string() + "/";
    {
        // The end of this block destroys the testbed, and only then does the code below look into
        // the folder.
        sim::Testbed bed(description);
        mmd::MmdDeviceBase& device = *bed.OpenDx9().Library();
        mmd::PerfMonitor& monitor = device.GetPerfMonitor();
        // As many frames as ThreadTracingFrameCount asks for.
        for (uint32_t frame = 0; frame < 3; ++frame) {
            monitor.BeginFrame();
            {
                const mmd::CommandScope scope(device);
                monitor.OnJob(1 + frame);
                device.MainWriter()->WriteNop();
            }
            // Comes after the inner block, so the command scope has ended by then.
            monitor.EndFrame();
        }
    }
    const std::filesystem::path report = folder / "report.json";
    // The stream is a temporary, so the file is closed at the end of this statement.
    std::ofstream(report) << tool.TakeLast() << '\n';
    std::printf("  its last report: %s\n", std::filesystem::relative(report).c_str());
    std::ifstream counts(folder / "mmd.csv");
    for (std::string line; std::getline(counts, line);) std::printf("  counts: %s\n", line.c_str());
    // A directory is listed in no particular order; the set sorts the paths.
    std::set<std::filesystem::path> traces;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (entry.path().extension() == ".ttmm") traces.insert(entry.path());
    for (const std::filesystem::path& trace : traces)
        std::printf("  trace: %s, %ju bytes\n", std::filesystem::relative(trace).c_str(),
                    static_cast<uintmax_t>(std::filesystem::file_size(trace)));
}
