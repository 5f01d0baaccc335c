#pragma once

#include <memory>

#include "capability/app_detector.h"
#include "capability/control_panel.h"
#include "capability/features/vq_feature_list.h"
#include "platform/sync.h"

namespace mmd {

/// A table whose rows the kernel-mode driver shows in the control panel. What the user chooses there arrives
/// with an event of the host; until then the settings hold.
class ListedPanel : public ControlPanel {
public:
    /// What the rows amount to.
    struct Answers {
        UserChoices choices;
        FeatureStrengths strengths;
        std::optional<ColorControls> colors;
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

    /// Marks the rows that the GPU can run at all, and those that it may run now.
    virtual void Offer() = 0;
    /// From the user's choices, before which those of the application's profile go.
    virtual Answers MakeAnswers(const VideoProfile& profile) const = 0;
    virtual void OnStatesRead(GpuDevice&) {}

    AdapterCore& Adapter() const { return *adapter_; }
    /// Publishes new answers after a change of the rows.
    void Renew();
    /// Lets the driver know of a state that the library changed.
    bool SendState(GpuDevice& device, VqRow row);

    mutable platform::Mutex work_;  ///< guards all but the answers; nobody holds it who then asks the engine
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
    /// The driver may refuse to tell what the user chose. It is asked again, but not at once.
    enum class Unread : uint8_t { Nothing, Refused, Due } unread_ = Unread::Nothing;
    VideoProfile profile_;                 ///< of the application; it goes before the user's choices
    mutable platform::Mutex answersLock_;  ///< nothing is called while it is held
    Answers answers_;
};

/// Puts an application's values in place of the user's, where all that is known of these is their answers.
void ApplyProfile(const VideoProfile& profile, ListedPanel::Answers& answers);

/// The table of presets, or the detailed one where the settings keep presets away.
std::unique_ptr<ControlPanel> CreateControlPanel(const Settings& settings);

}  // namespace mmd
