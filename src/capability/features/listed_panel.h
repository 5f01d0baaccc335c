#pragma once

#include <memory>

#include "capability/app_detector.h"
#include "capability/control_panel.h"
#include "capability/features/vq_feature_list.h"
#include "platform/sync.h"

namespace mmd {

/// The common part of the simple and the detailed control panel: a list of rows, that is, switches and
/// sliders. The library sends the rows that it offers to the kernel-mode driver, which shows them. After an
/// event of the host, it reads what the user has chosen from the driver. Until then, the settings count.
class ListedPanel : public ControlPanel {
public:
    /// What the rest of the library asks the panel for.
    struct Answers {
        UserChoices choices;
        FeatureStrengths strengths;
        std::optional<ColorControls> colors;  ///< empty if the user has chosen none
    };

    Status Build(AdapterCore& adapter) override;
    std::vector<Row> GetRows() const override;

    bool ReadFeatureStates(GpuDevice& device) override;
    Status ReloadProfile(GpuDevice& device) override;
    Status PublishFeatures(GpuDevice& device) override;
    void AnnounceUnderlayState(GpuDevice& device) override;
    void FollowApplication(GpuDevice& device) override;
    Status ReportCapabilities(GpuDevice& device) override;

    UserChoices GetUserChoices() const override { return Read(&Answers::choices); }
    FeatureStrengths GetStrengths() const override { return Read(&Answers::strengths); }
    std::optional<ColorControls> GetUserColors() const override { return Read(&Answers::colors); }
    uint32_t GetDynamicRange() const override { return Read(&Answers::choices).dynamicRange; }
    float GetGammaStrength() const override;

protected:
    ListedPanel(const Settings& settings, VqRow first, VqRow last)
        : ControlPanel(settings), rows_(settings, first, last) {}

    /// Marks the rows in `rows_` whose features the GPU supports, and those that are available at present.
    virtual void Offer() = 0;
    /// Converts the state of the rows. The user's choices for this application, in `profile`, replace it.
    virtual Answers MakeAnswers(const VideoProfile& profile) const = 0;
    /// Called when the state of the rows was read from the driver.
    virtual void OnStatesRead(GpuDevice&) {}

    AdapterCore& Adapter() const { return *adapter_; }
    /// Makes the answers anew after a change of the rows.
    void Renew();
    /// Sends the state of a row to the driver, after the library has changed it.
    bool SendState(GpuDevice& device, VqRow row);

    /// Guards all but the answers; recursive. Must not be held while locking the engine.
    mutable platform::Mutex work_;
    VqFeatureList rows_;

private:
    template <typename T>
    T Read(T Answers::*part) const {
        const std::scoped_lock lock(answersLock_);
        return answers_.*part;
    }
    Status LoadProfile(GpuDevice& device);
    Status Publish(GpuDevice& device, bool isForced);
    bool IsDetailed() const { return rows_.First() == VqRow::SuperResolution; }

    AdapterCore* adapter_ = nullptr;
    /// Whether the rows' state has to be read again, as the driver has refused it: not with the next
    /// `Publish` (`Refused`), but with the one after that (`Due`).
    enum class Unread : uint8_t { Nothing, Refused, Due } unread_ = Unread::Nothing;
    VideoProfile profile_;                 ///< of the application; empty if it has none
    mutable platform::Mutex answersLock_;  ///< guards `answers_`
    Answers answers_;
};

/// Replaces the user's general choices in `answers` by those for the application.
void ApplyProfile(const VideoProfile& profile, ListedPanel::Answers& answers);

/// Makes the simple control panel, or the detailed one if a setting says that the simple one isn't available.
std::unique_ptr<ControlPanel> CreateControlPanel(const Settings& settings);

}  // namespace mmd
