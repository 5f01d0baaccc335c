#pragma once

#include <array>
#include <cstring>
#include <utility>
#include <vector>

#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "platform/clock.h"
#include "power/event_dispatcher.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "tests/capability/known_settings.h"

namespace mmd {

/// Methods of deinterlacing, from the simplest to the best, as bits of `VqFeature::Deinterlace`.
namespace deint {
inline constexpr uint32_t kBob = 1;           ///< interpolates the lines of one field
inline constexpr uint32_t kAdaptivePast = 2;  ///< motion-adaptive, with the field before
inline constexpr uint32_t kAdaptive = 4;      ///< motion-adaptive, with the fields before and after
inline constexpr uint32_t kEdgeAdaptive = 8;  ///< also interpolates along edges
inline constexpr uint32_t kFiveFields = 64;   ///< also uses two fields before and after
}  // namespace deint

inline constexpr DecodeStreamInfo kFilm{.width = 1920, .height = 1080, .codec = CodecFlag::H264};

/// The description of a Direct3D 9 blit with one video. `deinterlaceMode` is the best method that the
/// application allows, 0 for progressive video.
inline StreamDescriptor Picture(uint32_t width, uint32_t height, uint32_t deinterlaceMode = 0) {
    StreamDescriptor streams{
        .deinterlaceMode = deinterlaceMode, .main = {width, height, SurfaceFormat::NV12}, .streamCount = 1};
    streams.streams[0] = streams.main;
    return streams;
}

/// The description of a Direct3D 11 blit with one interlaced video.
inline Dx11StreamDescriptor FilmOfFields(uint32_t deinterlaceMode) {
    Dx11StreamDescriptor film;
    film.enabledCount = film.streamTotal = 1;
    film.streams[0] = {.isEnabled = true,
                       .source = {0, 0, 1920, 1080},
                       .format = SurfaceFormat::NV12,
                       .deinterlaceMode = deinterlaceMode,
                       .isInterlaced = true};
    return film;
}

/// A computer whose kernel-mode driver records the clocks that the library requests for videos.
struct EngineComputer {
    using Clocks = std::vector<std::array<uint32_t, 4>>;
    /// Indices of a request's values. Clocks are in units of 10 kHz. The last value is the picture's area in
    /// pixels, or the clock of newer JPEG decoders.
    enum : size_t { kEngineClock, kMemoryClock, kDecodeClock, kLoad };

    explicit EngineComputer(const sim::HostDescription& description) : bed(description) { SentClocks(); }

    /// The requests since the last call.
    Clocks SentClocks() {
        constexpr uint32_t kEngineMessage = 0x00400160;
        constexpr size_t kKind = 40, kClocks = 52;  // offsets in the message
        adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &device);
        Clocks sent;
        for (const sim::EscapeCall& escape : bed.journal.escapes) {
            uint32_t kind = 0;
            if (escape.command != kEngineMessage) continue;
            constexpr uint32_t kClockRequest = 1;
            std::memcpy(&kind, &escape.input[kKind], sizeof(kind));
            if (kind != kClockRequest) continue;
            std::memcpy(&sent.emplace_back(), &escape.input[kClocks], sizeof(Clocks::value_type));
        }
        bed.journal.escapes.clear();
        return sent;
    }

    /// Sends an event of the host, whose record has these 32-bit values at these offsets, and handles it.
    void Post(uint32_t event, std::initializer_list<std::pair<size_t, uint32_t>> words) {
        std::array<std::byte, 1024> data{};
        for (const auto& [offset, word] : words) std::memcpy(&data[offset], &word, sizeof(word));
        bed.Entries().PostEvent(&device, event, data.data());
        adapter.Dispatcher().HandleQueuedEvents(device);
    }

    /// The computer goes on battery, and video has to save power.
    void SavePower() {
        constexpr uint32_t kPower = 1, kSavingIsValid = 1, kSavesPower = 2;
        constexpr size_t kTold = 4, kSaving = 8;  // offsets in the event
        Post(kPower, {{kTold, kSavingIsValid}, {kSaving, kSavesPower}});
    }
    /// The GPU is too hot, so the driver lowers its engine clock, in units of 10 kHz.
    void Throttle(uint32_t engineClock) {
        constexpr uint32_t kHeat = 7, kSlower = 64;
        constexpr size_t kChange = 0, kClock = 4;  // offsets in the event
        Post(kHeat, {{kChange, kSlower}, {kClock, engineClock}});
    }

    /// Connects this number of 1920 x 1080 displays, and sends the host's event for it.
    void SetDisplays(uint32_t count) { SetDisplays({count, {1920, 1080, 32, 60, false}}); }
    void SetDisplays(const std::vector<platform::DisplayMode>& displays) {
        constexpr uint32_t kDisplaysEvent = 5;
        // The event has the number of displays at byte 4, and from byte 32 on, a record of 64 bytes for each.
        // That begins with flags, refresh rate, width and height.
        constexpr size_t kFirst = 32, kSize = 64;
        bed.ConnectDisplays(displays);
        std::array<std::byte, 1024> data{};
        const auto count = static_cast<uint32_t>(displays.size());
        std::memcpy(&data[4], &count, sizeof(count));
        for (uint32_t i = 0; i < count; ++i) {
            const std::array<uint32_t, 4> display{0, displays[i].refresh, displays[i].width,
                                                  displays[i].height};
            std::memcpy(&data[kFirst + i * kSize], &display, sizeof(display));
        }
        bed.Entries().PostEvent(&device, kDisplaysEvent, data.data());
        adapter.Dispatcher().HandleQueuedEvents(device);
    }

    platform::ManualClock clock;
    sim::Testbed bed;
    sim::Dx9Device& host = bed.OpenDx9();
    GpuDevice& device = *host.Library();
    AdapterCore& adapter = device.Adapter();
    QualityManager& manager = adapter.Quality();
};

}  // namespace mmd
