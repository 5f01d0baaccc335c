#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/hevc_headers.h"
#include "encode/newer/pictures/refresh_schedule.h"
#include "services/status.h"

namespace mmd {

inline constexpr uint32_t kMostHevcLongTerm = 16;  ///< long-term references that a stream can have

/// What is set about a stream's references when the session starts. Only `activeLayers` can change later,
/// with each `HevcPictureRequest`.
struct HevcReferenceSettings {
    /// For `DecodeEngineHevc` (interface 106): fewer references, and only one way to predict pictures.
    bool isInterface106 = false;
    uint32_t layers = 1, activeLayers = 1;
    uint32_t longTermSlots = 0;
    /// Whether a long-term reference that one picture may not use stays for later ones.
    bool keepsLongTerm = false;
    /// Of so many periodic intra pictures, one is an IDR picture, the others are CRA. 0: only CRA.
    uint32_t idrInterval = 1;
    RefreshSchedule::Settings refresh{};

    /// How many references decoders keep at once, besides the current picture.
    uint32_t MaxReferences() const;
    uint32_t Slots() const { return MaxReferences() + 1; }
};

/// What the application's properties ask of one picture.
struct HevcPictureRequest {
    /// Values of `EncodePictureType`.
    enum Type : uint32_t { kAutomatic = 0, kIdr = 1, kIntra = 2, kPredicted = 3, kOtherPredicted = 4 };

    uint32_t type = kAutomatic;
    uint32_t number = 0;  ///< the application's own, `kPictureNumber`
    uint32_t activeLayers = 1;
    bool hasNewSets = false;  ///< the parameter sets have changed, for which decoders need an IDR picture
    std::optional<uint32_t> keepAs;  ///< long-term index for the next picture of the lowest layer
    /// Refer to long-term references only, and only to those with a bit here.
    std::optional<uint32_t> longTermMask;
};

/// What was decided about a picture.
struct HevcPicture {
    HevcPictureType type = HevcPictureType::Idr;
    uint32_t kind = 0;  ///< a `PictureKind`
    uint32_t layer = 0;
    uint32_t orderCount = 0;               ///< the POC
    std::optional<uint32_t> referenceSet;  ///< index of its reference picture set in the SPS; none: empty
    uint32_t slot = 0;                     ///< where the reconstructed picture is written
    std::optional<uint32_t> reference;     ///< slot of the picture that it refers to
    std::array<HevcSliceHeader::LongTerm, kMostHevcLongTerm> longTerm{};  ///< all that decoders keep
    uint32_t longTermCount = 0;
    std::optional<uint32_t> longTermIndex;  ///< under which the picture is kept
    /// Long-term index of the picture that it refers to, if the request had a mask.
    std::optional<uint32_t> longTermReference;
    bool isFirst = false;        ///< of the session's run, or after a loss
    bool startsRefresh = false;  ///< an intra picture, or the first one of an intra refresh
    RefreshSchedule::Columns refresh{};
    /// If players can join the stream here: recovery_poc_cnt, after which pictures are complete.
    std::optional<uint32_t> recoveryOrderCount{};
};

/// Decides for each picture of an HEVC stream its type, its temporal layer and POC, the picture that it
/// refers to, and which pictures decoders keep. Pictures follow the pattern of `HevcLayers`, which repeats
/// with each picture of the lowest layer, its anchor. They can also become long-term references.
class HevcReferences {
public:
    explicit HevcReferences(const HevcReferenceSettings& settings);

    /// Pictures of the kind `OtherPredicted` can't become long-term references: `Decide` refuses them. This
    /// remembers the long-term index for the next picture instead. To be called before `Decide`.
    void KeepLongTermMark(const HevcPictureRequest& request);
    /// Decides about the next picture. After a failure, this object has to be restored from a copy.
    Status Decide(const HevcPictureRequest& request, HevcPicture& picture);
    /// Has the next picture restart the stream with an IDR picture.
    void RestartStream() {
        schedule_.RestartStream();
        schedule_.Request();
    }

private:
    uint32_t LayerAt(uint32_t position) const;
    uint32_t PatternLength() const;
    uint32_t KindFor(uint32_t request) const;
    void Release(int8_t& slot);
    void ReleasePattern();
    void ReleaseLongTerm(uint32_t keptMask);
    void BeginPattern(bool isIdr);
    Status TakeRequest(const HevcPictureRequest& request);
    bool ChooseType(const HevcPictureRequest& request, HevcPicture& picture);
    void ChooseReference(const HevcPictureRequest& request, HevcPicture& picture);
    void ReleaseUnneeded(const HevcPicture& picture);
    void ListLongTerm(HevcPicture& picture) const;
    uint32_t FreeSlot() const;
    void Keep(HevcPicture& picture);
    void Advance(const HevcPicture& picture);

    /// A place for a reconstructed picture in the engine's memory.
    struct Slot {
        bool isUsed = false;
        uint32_t orderCount = 0;
    };
    static constexpr int8_t kNone = -1;
    static constexpr uint32_t kMostSlots = kMostHevcLongTerm + 4;

    HevcReferenceSettings settings_;
    std::array<Slot, kMostSlots> slots_{};
    std::array<int8_t, kMostHevcLongTerm> longTerm_;  ///< slots by long-term index, or `kNone`
    std::array<int8_t, 9> pattern_;                   ///< slots by position in the pattern, or `kNone`
    uint32_t allowedLongTerm_ = 0;  ///< a bit for each long-term reference that pictures may use
    uint32_t activeLayers_;
    uint32_t position_ = 0;     ///< of the next picture in the pattern
    uint32_t anchorOrder_ = 0;  ///< POC at the pattern's start
    RefreshSchedule schedule_;
    uint32_t idrCounter_ = 0;         ///< intra pictures since the last IDR picture
    std::optional<uint32_t> keepAs_;  ///< long-term index for the next picture of the lowest layer
};

}  // namespace mmd
