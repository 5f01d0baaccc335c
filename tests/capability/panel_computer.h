#pragma once

#include <array>

#include "capability/control_panel.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "tests/capability/known_settings.h"

namespace mmd {

/// A computer whose user changes video settings in the control panel.
struct PanelComputer {
    explicit PanelComputer(const sim::HostDescription& description) : bed(description) {}

    /// Changes a row of the control panel, and sends the host's event for it.
    void Choose(const char* row, const sim::UserChoice& choice) {
        bed.driver.Choose(row, choice);
        PostChange();
    }
    /// Sends the host's event that the user has changed something in the control panel. Its record is empty,
    /// as the library then asks the driver for the rows.
    void PostChange() {
        constexpr uint32_t kVideoSettings = 2;
        const std::array<std::byte, 128> nothing{};
        bed.Entries().PostEvent(&device, kVideoSettings, nothing.data());
        Settle();
    }
    /// Waits for requests that workers run.
    void Settle() { adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &device); }
    /// Shows a progressive video.
    void Show() {
        StreamDescriptor streams{.main = {1920, 1080, SurfaceFormat::NV12}, .streamCount = 1};
        streams.streams[0] = streams.main;
        adapter.Quality().SetStreamInfoDX9(device, streams);
        Settle();
    }
    /// Whether the GPU can run a row's feature at all (bit 0), and now (bit 1): 3 means that the panel offers
    /// the row, 1 that something prevents the feature at the moment.
    uint32_t FlagsOf(const char* row) {
        const auto entry = bed.driver.FindFeature(row);
        return entry ? entry->flags & FeatureEntry::kOffered : 0;
    }

    sim::Testbed bed;
    GpuDevice& device = *bed.OpenDx9().Library();
    AdapterCore& adapter = device.Adapter();
    QualityManager& manager = adapter.Quality();
    ControlPanel& table = adapter.Panel();
};

}  // namespace mmd
