#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/h264_headers.h"
#include "encode/newer/pictures/refresh_schedule.h"

namespace mmd {

/// What stays the same about a stream's references while the session runs.
struct H264ReferenceSettings {
    uint32_t referenceFrames = 1;  ///< max_num_ref_frames
    uint32_t temporalLayers = 1;
    uint32_t longTermCount = 0;  ///< how many long-term references are kept
    bool keepsLongTerm = false;  ///< a long-term reference that one picture may not use stays for later ones
    /// idr_pic_id of the first picture. Continues that of the run before, as a file may have both.
    uint16_t firstIdrId = 0;
    RefreshSchedule::Settings refresh{};
};

/// What the application's properties ask of one picture.
struct H264PictureRequest {
    /// Values of `EncodePictureType`, and 5, which means the same as 4: `PictureKind::OtherPredicted`.
    enum Type : uint32_t {
        kAutomatic = 0,
        kIdr = 1,
        kIntra = 2,
        kPredicted = 3,
        kOtherPredicted = 4,
        kOtherPredictedToo = 5
    };

    uint32_t type = kAutomatic;
    uint32_t frameNumber = 0;  ///< the application's own number, `kPictureNumber`
    uint32_t activeLayers = 1;
    bool marksLongTerm = false;  ///< keep the picture as a long-term reference, under `longTermIndex`
    uint32_t longTermIndex = 0;
    bool dropsReferences = false;  ///< refer only to the long-term references in `longTermMask` from now on
    uint32_t longTermMask = 0;     ///< a bit for each long-term index; ignored without `dropsReferences`
    H264SliceHeader::Field field = H264SliceHeader::Field::None;
};

/// What was decided about a picture.
struct H264Picture {
    struct Reference {
        int32_t place = -1;  ///< index in the engine's pool of reconstructed pictures; -1: none
        uint32_t type = 0;   ///< its `PictureKind`
        bool isLongTerm = false;
        H264SliceHeader::Field field{};
        uint32_t orderCount = 0;
    };

    H264SliceHeader slice{};
    uint32_t type = 0;  ///< a `PictureKind`
    uint32_t temporalLayer = 0;
    uint32_t place = 0;  ///< index in the engine's pool, where the picture is reconstructed
    Reference reference{};
    bool isFirst = false;         ///< of the session's run, or after a loss
    bool startsRefresh = false;   ///< an IDR picture, or the first one of an intra refresh
    bool isRequestedIdr = false;  ///< an IDR picture that the application has asked for
    int32_t longTermIndex = -1;   ///< under which the picture is kept; -1: it isn't
    uint32_t usedLongTerm = 0;    ///< the bit of the long-term reference that it refers to
    RefreshSchedule::Columns refresh{};
    /// If players can join the stream here: recovery_frame_cnt, after which pictures are complete.
    std::optional<uint32_t> recoveryFrameCount{};
};

/// Decides for each frame of an H.264 stream its type, its temporal layer and its reference, and which frames
/// decoders keep. Up to four layers follow a fixed pattern; frames can also become long-term references.
class H264Frames {
public:
    explicit H264Frames(const H264ReferenceSettings& settings, uint32_t activeLayers);

    /// How many reconstructed frames the engine has to keep at once, the new one included.
    static uint32_t PlacesFor(const H264ReferenceSettings& settings);

    /// How many bits frame_num needs, so that the frames that decoders keep have different numbers.
    static uint32_t FrameNumberBits(const H264ReferenceSettings& settings);

    /// Frames of the kind `OtherPredicted` can't become long-term references: `Next` refuses them. This
    /// remembers the long-term index for the next frame instead. To be called before `Next`.
    void KeepLongTermMark(const H264PictureRequest& request);
    /// Decides about the next frame. Empty if the request can't be met.
    std::optional<H264Picture> Next(const H264PictureRequest& request);
    /// Has the next frame restart the stream with an IDR picture.
    void RestartStream() { schedule_.RestartStream(); }
    uint16_t NextIdrId() const { return idrId_; }

private:
    static constexpr size_t kPlaces = 17, kLongTerm = 16, kPositions = 9;  // the most of each
    static constexpr int32_t kNone = -1;

    /// A reconstructed frame in the engine's pool.
    struct Stored {
        bool inUse = false;
        uint32_t type = 0;
        uint32_t frameNumber = 0, orderCount = 0;
        int32_t longTermIndex = kNone;
    };

    void Release(int32_t& place);
    uint32_t FindPlace() const;
    bool ChooseLongTermIndex(const H264PictureRequest& request);
    void DropReferences(const H264PictureRequest& request);
    void RestartPattern();
    void FindReference(H264Picture& picture);
    void KeepAsReference(H264Picture& picture);
    void KeepAsLongTerm(H264Picture& picture, uint32_t index);
    std::optional<uint32_t> FindRecoveryPoint(uint32_t layers) const;
    /// Whether decoders keep as many references as the stream allows.
    bool DecodersAreFull() const { return shortTermCount_ + longTermFilled_ >= settings_.referenceFrames; }
    void DropShortTermReference(H264SliceHeader& slice);
    void Advance(const H264Picture& picture);

    H264ReferenceSettings settings_;
    std::array<Stored, kPlaces> stored_{};
    std::array<int32_t, kLongTerm> longTerm_{};  ///< index in `stored_`, or `kNone`, by long-term index
    std::array<int32_t, kPositions> held_{};     ///< short-term references, by position in the pattern
    uint32_t layers_ = 1;                        ///< temporal layers that are active
    uint32_t position_ = 0;                      ///< of the next frame in the pattern
    uint32_t baseNumber_ = 0, baseOrder_ = 0;    ///< frame_num and POC at the pattern's start
    uint32_t longTermFilled_ = 0;                ///< long-term indices in use since the last IDR picture
    uint32_t allowedLongTerm_ = 0;               ///< a bit for each long-term reference that frames may use
    /// frame_num of the short-term references that decoders keep, the oldest first.
    std::array<uint32_t, 16> shortTerm_{};
    uint32_t shortTermCount_ = 0;
    std::optional<uint32_t> longTermTarget_;  ///< long-term index for the next frame of the lowest layer
    RefreshSchedule schedule_;
    uint16_t idrId_;  ///< idr_pic_id of the next IDR picture; decoders need different ones in a row
};

/// Decides about an H.264 stream's single fields. Each refers to the last frame's field of the same parity,
/// or to its own frame's first field if that is an IDR picture. No temporal layers or long-term references.
class H264Fields {
public:
    static constexpr uint32_t kPlaces = 4;

    explicit H264Fields(const H264ReferenceSettings& settings)
        : settings_(settings), idrId_(settings.firstIdrId) {}

    /// Decides about the next field.
    std::optional<H264Picture> Next(const H264PictureRequest& request);
    /// Has the next field restart the stream with an IDR picture.
    void RestartStream() { pictures_ = 0; }
    uint16_t NextIdrId() const { return idrId_; }

private:
    struct Stored {
        uint32_t type = 0;
        H264SliceHeader::Field field{};
        bool isIdr = false;
        uint32_t orderCount = 0;
        uint32_t givenNumber = 0;  ///< the application's number of its frame
    };

    bool BeginField(const H264PictureRequest& request);
    void FindReference(H264Picture& picture) const;

    H264ReferenceSettings settings_;
    std::array<Stored, kPlaces> stored_{};
    uint32_t place_ = 0;   ///< of the next field in `stored_`, and in the engine's pool
    uint32_t fields_ = 0;  ///< since the last IDR field, including those that the application has left out
    bool lacksSecond_ = false;             ///< the last frame has only one field so far
    bool isIdrDue_ = false;                ///< the next frame has to be an IDR picture
    bool isIdrRequested_ = false;          ///< the application has asked for that IDR picture
    H264SliceHeader::Field firstField_{};  ///< parity with which the stream's frames begin
    uint32_t periodPosition_ = 0;          ///< of the next field, in fields
    uint32_t lastIdrNumber_ = 0;           ///< the application's number of the last IDR picture
    uint32_t pictures_ = 0;                ///< fields since the stream began or was restarted
    uint16_t idrId_;                       ///< idr_pic_id of the next IDR picture
};

}  // namespace mmd
