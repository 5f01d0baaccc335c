#pragma once

#include <array>
#include <cstdint>

#include "encode/first/pictures/gop_manager_base.h"

namespace mmd::first {

inline constexpr uint32_t kMostTemporalLayers = 4;

/// What a `LayeredGopManager` remembers of the stream. That class explains patterns and units.
struct LayeredGopState {
    uint32_t pictures = 0;                  ///< since the start
    uint32_t orderCount = 0;                ///< POC of the next picture
    uint32_t frames = 0;                    ///< references since the last IDR picture: the next frame_num
    uint32_t position = 0;                  ///< of the next picture in the pattern
    uint32_t unitPosition = 0;              ///< of the next picture in the unit
    uint32_t idrCounter = 0, iCounter = 0;  ///< units since the last such period has begun
    uint32_t headerCounter = 0;             ///< patterns since the last header period has begun
    bool wantsIdr = false;                  ///< an IDR picture begins the next pattern
    bool restartsWithIdr = false;           ///< like `wantsIdr`, because decoders can't continue otherwise
    bool hasNewHeaders = false;             ///< SPS or PPS have changed: they wait for an IDR picture
    bool allowsFrameNumberGaps = false;     ///< the last SPS said that frames may be missing
    bool recounts = true;                   ///< rate control needs new counts
    /// Slot of the last reference of each layer.
    std::array<uint32_t, kMostTemporalLayers> slots{kNone, kNone, kNone, kNone};
    std::array<TypeCounts, kMostTemporalLayers> remaining{};  ///< `PictureRecord::remaining` of each layer
    /// Frame numbers of the short-term references in the decoders' DPB, the oldest first.
    std::array<uint32_t, 16> kept{};
    uint32_t keptCount = 0;
};

/// The GOP manager for streams with up to four temporal layers. Players can drop the highest layers, and show
/// every second, fourth or eighth picture. Pictures are coded in the order in which they come; layer and
/// reference of each follow from its position in a pattern of 1, 2, 4 or 8 pictures.
///
/// IDR and I periods, and changes of the number of layers, begin with a unit. That is a pattern, or with
/// `GopConfig::wholeUnits` as many pictures as the longest pattern that the session can have.
class LayeredGopManager final : public GopManagerBase {
public:
    LayeredGopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink);

    bool Configure(const GopConfig& config) override;
    bool AddPicture(const PictureRequest& request) override;
    void RestartWithIdr() override { state_.restartsWithIdr = true; }
    bool Flush(EndFlags = {}) override { return true; }  ///< no picture is ever queued

    uint32_t GetLayerCount() const { return config_.layers; }
    bool CountsWholeUnits() const { return config_.wholeUnits; }
    /// Whether the number of layers may change before the next picture.
    bool IsBetweenUnits() const { return state_.unitPosition == 0; }
    /// The most layers for which the references suffice. From three on, upper layers have references, too.
    uint32_t GetMostLayers() const {
        return session_.longTermCount != 0 || FreeReferenceCount() != 0 ? kMostTemporalLayers : 2;
    }

private:
    struct Snapshot {
        Dpb dpb;
        LayeredGopState state;
    };

    uint32_t PatternLength() const { return 1u << (config_.layers - 1); }
    uint32_t UnitLength() const { return config_.wholeUnits ? 1u << (session_.layers - 1) : PatternLength(); }

    bool Take(PictureRequest request, const Snapshot& before);
    PictureType ChooseType(PictureRequest& request);
    PictureType BeginPattern(PictureRequest& request, PictureType type);
    bool SelectReferences(PictureRecord& record, References& references) override;
    void AfterPicture(const PictureRecord& record) override;
    uint32_t ChooseForgotten(const PictureRecord& record) const;
    bool IsNeeded(uint32_t frameNumber) const;
    void FollowDecoder(const PictureRecord& record);
    uint32_t UsualLongTermIndex(const PictureRecord&) const override;
    void DropShortTermReferences() override;
    bool LookAhead(const PictureRequest& first, const Snapshot& before);

    GopConfig config_;
    LayeredGopState state_;
};

}  // namespace mmd::first
