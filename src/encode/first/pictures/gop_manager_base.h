#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "encode/first/pictures/picture_record.h"

namespace mmd::first {

/// How often a stream has which pictures. A period of 0 stands for never.
struct GopConfig {
    bool codesInOrder = false;  ///< picture order follows from the frame number
    uint32_t bFrames = 0;
    bool bReferences = true;
    uint32_t idrPeriod = 0, iPeriod = 0, headerPeriod = 0;
    /// After so many pictures of a layer rate control gets new numbers.
    std::array<uint32_t, 4> countingPeriods{1024, 0, 0, 0};
    bool counts = false;  ///< rate control wants to know what is to come
    uint32_t refreshPeriod = 0;
    uint32_t refreshUnits = 0;  ///< of each picture
    bool refreshOverlaps = false;
    bool hasNewHeaders = false;  ///< parameter sets from now on aren't those that decoders have
    uint32_t layers = 1;
    bool wholeUnits = false;  ///< periods count units of all layers that the session can have
};

/// Turns pictures as they come into pictures as they are coded. This half keeps the references, where the
/// engine has them and how decoders are told to keep them; the other one chooses types and references.
class GopManagerBase {
public:
    virtual ~GopManagerBase() = default;

    /// False when the parts contradict each other.
    virtual bool Configure(const GopConfig& config) = 0;
    /// Codes the picture, or keeps it until the one that it needs has come. False: the picture was not taken.
    virtual bool AddPicture(const PictureRequest& request) = 0;
    /// Decoders need other headers, which they take with an IDR picture: the next one that can be becomes it.
    virtual void BeginAnew() = 0;
    /// Codes what is kept.
    virtual bool Flush(bool endFlagA, bool endFlagB) = 0;
    virtual uint32_t QueuedPictureCount() const { return 0; }
    virtual bool IsWithinFrame() const { return false; }  ///< of which there is only one field
    /// What is kept may not come in there.
    bool CanFlush() const { return QueuedPictureCount() == 0 || !IsWithinFrame(); }
    virtual uint32_t GetBFrameCount() const { return 0; }

    uint16_t NextIdrId() const { return dpb_.nextIdrId; }

protected:
    /// Where pictures lie in the reference buffer.
    struct Places {
        uint64_t first = 0, pictureBytes = 0, chroma = 0;
        uint32_t count = 0;
    };
    /// What a picture refers to, and what it makes superfluous.
    struct References {
        uint32_t list0 = kNone, list1 = kNone;
        bool isLatest = true;
        uint32_t released = kNone;   ///< a place that is free from now on
        uint32_t forgotten = kNone;  ///< frame number of a picture that decoders are to forget
    };
    /// Flat, so that a picture can be undone.
    struct Dpb {
        uint16_t nextIdrId = 0;
        std::array<DpbEntry, 34> entries{};
        uint16_t longTermUsed = 0, longTermAllowed = 0;
        bool longTermSet = false;  ///< the next picture must refer to an allowed one
        uint32_t requestedLongTerm = kNone;
    };

    GopManagerBase(const Places& places, uint32_t longTermCount, uint32_t fieldFactor, uint16_t firstIdrId,
                   PictureSink& sink);
    GopManagerBase(const GopManagerBase&) = default;
    GopManagerBase& operator=(const GopManagerBase&) = delete;

    virtual bool SelectReferences(PictureRecord& record, References& references) = 0;
    virtual void AfterPicture(const PictureRecord& record) = 0;
    /// As which long-term picture one is kept if nobody asks for that.
    virtual uint32_t UsualLongTermIndex(const PictureRecord&) const { return FirstUnusedLongTerm(); }
    /// Only long-term pictures are left.
    virtual void ForgetShortTerm() = 0;

    bool Process(PictureRecord& record);
    bool SetLongTermRequest(const PictureRequest& request, PictureType type);
    /// The newest picture that a long-term request allows; `kNone` without one.
    uint32_t FindLongTerm(bool bottomField) const;
    uint32_t FrameNumberOf(uint32_t slot) const {
        return slot == kNone ? kNone : dpb_.entries[slot].frameNumber;
    }
    uint32_t FirstUnusedLongTerm() const { return static_cast<uint32_t>(std::countr_one(dpb_.longTermUsed)); }
    /// As which long-term picture one is kept; `kNone`: it isn't.
    uint32_t LongTermIndexOf(const PictureRecord& record) const;
    uint32_t FreeReferenceCount() const { return pictureCount_ - longTermCount_ - 1; }

    uint32_t longTermCount_;
    uint32_t fieldFactor_;  ///< pictures of a frame
    uint32_t pictureCount_;
    PictureSink* sink_;
    Dpb dpb_;

private:
    bool MarkLongTerm(PictureRecord& record, uint32_t slot, size_t& markings);
};

/// Which of the remaining counts a picture belongs to.
size_t RemainingIndexOf(PictureType type, bool refreshes);

/// Periods may be as long as they like. Only so many pictures are played through, the others will be alike.
inline constexpr uint32_t kMostCountedAhead = 16384;
void ExtendCounts(std::array<uint32_t, 4>& counts, uint32_t played, uint32_t coming);

}  // namespace mmd::first
