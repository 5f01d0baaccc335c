#pragma once

#include <array>
#include <cstdint>

#include "encode/first/pictures/gop_manager_base.h"

namespace mmd::first {

/// Codes pictures in the order in which they come, in up to four layers: whoever leaves out the highest ones
/// sees every second picture, or every fourth or eighth. Layer and reference follow from the place in a
/// pattern that repeats.
class LayeredGopManager final : public GopManagerBase {
public:
    static constexpr uint32_t kMostLayers = 4;

    struct Session {
        uint32_t width = 0, height = 0;
        uint32_t pitch = 0;   ///< of the reference buffer
        uint32_t layers = 1;  ///< that the stream may ever have
        uint32_t references = 1;
        uint32_t longTermCount = 0;  ///< 0: applications don't ask for long-term pictures
    };

    LayeredGopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink);

    bool Configure(const GopConfig& config) override;
    bool AddPicture(const PictureRequest& request) override;
    void BeginAnew() override { state_.beginsAnew = true; }
    bool Flush(bool, bool) override { return true; }

    uint32_t GetLayerCount() const { return config_.layers; }
    bool CountsWholeUnits() const { return config_.wholeUnits; }
    /// The only places where the number of layers may change.
    bool IsBetweenUnits() const { return state_.unitPosition == 0; }
    /// How many layers the references are enough for.
    uint32_t GetMostLayers() const {
        return session_.longTermCount != 0 || FreeReferenceCount() != 0 ? kMostLayers : 2;
    }

private:
    struct State {
        uint32_t pictures = 0;    ///< since the start
        uint32_t orderCount = 0;  ///< since the last IDR picture
        uint32_t frames = 0;      ///< references since then
        uint32_t position = 0;    ///< in the pattern
        uint32_t unitPosition = 0;
        uint32_t idrCounter = 0, iCounter = 0;  ///< in units
        uint32_t headerCounter = 0;             ///< in patterns
        bool wantsIdr = false;
        bool beginsAnew = false;             ///< with the next picture that can be an IDR one
        bool hasNewHeaders = false;          ///< that decoders only take in front of an IDR picture
        bool allowsFrameNumberGaps = false;  ///< decoders have heard that layers may be left out
        bool recounts = true;
        std::array<uint32_t, kMostLayers> slots{kNone, kNone, kNone, kNone};  ///< each layer's last reference
        std::array<std::array<uint32_t, 4>, kMostLayers> remaining{};
        /// Frame numbers of the short-term pictures that decoders keep, the oldest first.
        std::array<uint32_t, 16> kept{};
        uint32_t keptCount = 0;
    };
    struct Snapshot {
        Dpb dpb;
        State state;
    };

    static Places PlacesOf(const Session& session);
    uint32_t PatternLength() const { return 1u << (config_.layers - 1); }
    uint32_t UnitLength() const { return config_.wholeUnits ? 1u << (session_.layers - 1) : PatternLength(); }

    bool Take(PictureRequest request, const Snapshot& before);
    PictureType ChooseType(PictureRequest& request);
    bool SelectReferences(PictureRecord& record, References& references) override;
    void AfterPicture(const PictureRecord& record) override;
    /// The picture that decoders must forget to have room for this one, if they wouldn't choose it.
    uint32_t ChooseForgotten(const PictureRecord& record) const;
    bool IsNeeded(uint32_t frameNumber) const;
    void FollowDecoder(const PictureRecord& record);
    uint32_t UsualLongTermIndex(const PictureRecord&) const override;
    void ForgetShortTerm() override;
    bool LookAhead(const PictureRequest& first, const Snapshot& before);

    const Session session_;
    GopConfig config_;
    State state_;
};

}  // namespace mmd::first
