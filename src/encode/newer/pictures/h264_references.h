#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/h264_headers.h"
#include "encode/newer/pictures/refresh_schedule.h"

namespace mmd {

/// What stays the same about a stream's references while it runs.
struct H264ReferenceSettings {
    uint32_t referenceFrames = 1;  ///< that decoders keep
    uint32_t temporalLayers = 1;
    uint32_t longTermCount = 0;
    bool keepsLongTerm = false;  ///< what one picture may not refer to, later ones may again
    uint16_t firstIdrId = 0;     ///< goes on behind an earlier recording, which this one may follow
    RefreshSchedule::Settings refresh{};
};

/// What an application wants of one picture.
struct H264PictureRequest {
    enum Type : uint32_t {
        kAny = 0,
        kIdr = 1,
        kIntra = 2,
        kPredicted = 3,
        kSecondKind = 4,
        kSecondKindToo = 5
    };

    uint32_t type = kAny;
    uint32_t frameNumber = 0;
    uint32_t activeLayers = 1;
    bool marksLongTerm = false;
    uint32_t longTermIndex = 0;
    uint32_t longTermMask = 0;
    bool dropsReferences = false;
    H264SliceHeader::Field field = H264SliceHeader::Field::None;
};

/// What the picture becomes.
struct H264Picture {
    struct Reference {
        int32_t place = -1;
        uint32_t type = 0;
        bool isLongTerm = false;
        H264SliceHeader::Field field{};
        uint32_t orderCount = 0;
    };

    H264SliceHeader slice{};
    uint32_t type = 0;  ///< 0 intra, 1 and 2 predicted
    uint32_t temporalLayer = 0;
    uint32_t place = 0;  ///< in the pool
    Reference reference{};
    bool isFirst = false;
    bool isRefreshPoint = false;  ///< an IDR picture, or the first of several that together are as good
    bool isRequestedIdr = false;  ///< an IDR picture that the application has asked for
    int32_t longTermIndex = -1;
    uint32_t longTermMask = 0;
    RefreshSchedule::Columns refresh{};
    /// The frame that many numbers on is whole again, also for those who join the stream here.
    std::optional<uint32_t> recoveryFrameCount{};
};

/// Frames that refer back in up to four temporal layers, and to long-term pictures.
class H264Frames {
public:
    explicit H264Frames(const H264ReferenceSettings& settings, uint32_t activeLayers);

    /// Pictures that are kept at the same time, the new one included.
    static uint32_t PlacesFor(const H264ReferenceSettings& settings);

    /// Decoders tell the frames that they keep by their numbers, of which each must be another one.
    static uint32_t NumberBitsFor(const H264ReferenceSettings& settings);

    /// A picture that can't become a long-term one is refused, and leaves its mark to the next one.
    void KeepLongTermMark(const H264PictureRequest& request);
    /// Empty when the request can't be met.
    std::optional<H264Picture> Next(const H264PictureRequest& request);
    /// The next picture begins the stream once more.
    void BeginAnew() { schedule_.BeginAnew(); }
    uint16_t NextIdrId() const { return idrId_; }

private:
    static constexpr size_t kPlaces = 17, kLongTerm = 16, kPositions = 9;
    static constexpr int32_t kNone = -1;

    struct Stored {
        bool inUse = false;
        uint32_t type = 0;
        uint32_t frameNumber = 0, orderCount = 0;
        int32_t longTermIndex = kNone;
    };

    void Release(int32_t& place);
    void DropReferences(const H264PictureRequest& request);
    void FindReference(H264Picture& picture);
    void Mark(H264Picture& picture);
    bool DecodersAreFull() const { return shortTermCount_ + longTermFilled_ >= settings_.referenceFrames; }
    /// Tells decoders to make room for a long-term picture, which they don't by themselves. They may have
    /// lost the one that it takes the place of. Nobody refers to the short-term ones any more.
    void ForgetShortTerm(H264SliceHeader& slice);
    void Advance(const H264Picture& picture);

    H264ReferenceSettings settings_;
    std::array<Stored, kPlaces> stored_{};
    std::array<int32_t, kLongTerm> longTerm_{};
    std::array<int32_t, kPositions> held_{};  ///< the picture of each position while it is a reference
    uint32_t layers_ = 1;
    uint32_t position_ = 0;
    uint32_t baseNumber_ = 0, baseOrder_ = 0;
    uint32_t longTermFilled_ = 0;
    uint32_t usableLongTerm_ = 0;  ///< a bit for each to which pictures may refer, until told otherwise
    /// Frame numbers of what decoders keep besides the long-term pictures, the oldest first.
    std::array<uint32_t, 16> shortTerm_{};
    uint32_t shortTermCount_ = 0;
    std::optional<uint32_t> longTermTarget_;  ///< of the next picture of the lowest layer
    RefreshSchedule schedule_;
    uint16_t idrId_;  ///< each IDR picture has another one, whatever is left out between them
};

/// Fields, each predicted from the one of its parity in the last frame or from an IDR field.
class H264Fields {
public:
    static constexpr uint32_t kPlaces = 4;

    explicit H264Fields(const H264ReferenceSettings& settings)
        : settings_(settings), idrId_(settings.firstIdrId) {}

    std::optional<H264Picture> Next(const H264PictureRequest& request);
    /// The next picture begins the stream once more.
    void BeginAnew() { pictures_ = 0; }
    uint16_t NextIdrId() const { return idrId_; }

private:
    struct Stored {
        uint32_t type = 0;
        H264SliceHeader::Field field{};
        bool isIdr = false;
        uint32_t orderCount = 0;
        uint32_t givenNumber = 0;  ///< by the application, to the frame
    };

    void FindReference(H264Picture& picture) const;

    H264ReferenceSettings settings_;
    std::array<Stored, kPlaces> stored_{};
    uint32_t place_ = 0;
    uint32_t fields_ = 0;          ///< since the last IDR field, also those that applications have left out
    bool lacksSecond_ = false;     ///< the last frame has one field as yet
    bool isIdrDue_ = false;        ///< of the next frame
    bool isIdrRequested_ = false;  ///< the same, and the application has asked for it
    H264SliceHeader::Field firstField_{};  ///< of the stream's first frame
    uint32_t sinceIdr_ = 0, lastIdrNumber_ = 0, pictures_ = 0;
    uint16_t idrId_;  ///< each IDR picture has another one, whatever is left out between them
};

}  // namespace mmd
