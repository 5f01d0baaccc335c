#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "encode/first/pictures/picture_record.h"

namespace mmd::first {

/// How often a stream has which pictures. Periods are in pictures; 0: never.
struct GopConfig {
    bool codesInOrder = false;  ///< pic_order_cnt_type is 2: output order is coding order
    uint32_t bFrames = 0;       ///< B pictures between two anchors, that is P or I pictures
    bool bReferences = true;    ///< pictures may refer to B pictures
    uint32_t idrPeriod = 0, iPeriod = 0, headerPeriod = 0;
    /// Pictures of each temporal layer after which rate control gets new counts of the coming ones.
    std::array<uint32_t, 4> countingPeriods{1024, 0, 0, 0};
    bool counts = false;  ///< rate control is on, and wants these counts
    // An intra refresh codes some columns of macroblocks as intra in each picture, until it had all of them.
    uint32_t refreshPeriod = 0;    ///< pictures of a refresh; 0: the stream has none
    uint32_t refreshColumns = 0;   ///< columns in each picture
    bool refreshOverlaps = false;  ///< each picture repeats the last column of the one before
    bool hasNewHeaders = false;    ///< SPS or PPS differ from those that decoders have
    uint32_t layers = 1;           ///< temporal layers
    /// With temporal layers, IDR and I periods and changes of `layers` wait until the pattern of layers
    /// begins again, after 1, 2, 4 or 8 pictures. If this is set, they always wait as long as the pattern
    /// would take with the most layers that the session can have.
    bool wholeUnits = false;
};

/// Decides how each input picture is coded: its type, its references and its place in the stream. "GOP" is
/// the group of pictures from one IDR picture to the next. This class keeps the DPB, that is the slots of the
/// engine's reference buffer and what decoders hold of them; derived classes choose types and references.
/// Coded pictures go to a `PictureSink`.
class GopManagerBase {
public:
    static constexpr uint32_t kMaxQueue = 64;  ///< pictures that can wait for an anchor

    /// The session's stream.
    struct Session {
        uint32_t width = 0, height = 0;
        uint32_t pitch = 0;  ///< of the reference buffer, in bytes
        bool field = false;  ///< each picture is a field
        bool allowsB = false;
        uint32_t references = 1;     ///< reference frames
        uint32_t longTermCount = 0;  ///< long-term references that the application can use
        /// The most pictures that may wait for an anchor. The engine must have room for all of them at once.
        uint32_t mostQueued = kMaxQueue;
        uint32_t layers = 1;  ///< the most temporal layers that the stream can have
    };

    virtual ~GopManagerBase() = default;

    /// False if the settings contradict each other. The old ones stay then.
    virtual bool Configure(const GopConfig& config) = 0;
    /// Codes the picture, or queues it until the picture that it refers to was coded. False if it can't be
    /// coded; the stream continues without it, but queued pictures may have been coded for it, as P instead
    /// of B pictures.
    virtual bool AddPicture(const PictureRequest& request) = 0;
    /// Makes the next picture an IDR picture for which that is possible, because decoders need new headers.
    virtual void RestartWithIdr() = 0;
    /// Codes all queued pictures. `end`: whether the stream ends with the last of them.
    virtual bool Flush(EndFlags end = {}) = 0;
    virtual uint32_t QueuedPictureCount() const { return 0; }
    /// Whether the last frame still lacks its second field.
    virtual bool IsWithinFrame() const { return false; }
    /// Whether `Flush` can be called: queued pictures mustn't come between two fields of a frame.
    bool CanFlush() const { return QueuedPictureCount() == 0 || !IsWithinFrame(); }
    /// B pictures between two others, as configured.
    virtual uint32_t GetBFrameCount() const { return 0; }

    /// idr_pic_id for the next IDR picture. A stream that continues in a new manager must go on with it, as
    /// two IDR pictures in turn can't have the same.
    uint16_t NextIdrId() const { return dpb_.nextIdrId; }

protected:
    /// What `SelectReferences` has chosen for a picture. Slots are indices into the DPB.
    struct References {
        uint32_t list0 = kNone, list1 = kNone;  ///< slots of the references; `kNone`: that list isn't used
        bool isLatest = true;        ///< decoders have `list0` at the start of list 0 without being told
        uint32_t released = kNone;   ///< slot whose picture the engine no longer needs
        uint32_t forgotten = kNone;  ///< frame number of a reference that decoders must be told to drop
    };
    /// The references, and what applications want of them. It has no pointers: a copy can undo a picture.
    struct Dpb {
        uint16_t nextIdrId = 0;
        std::array<DpbEntry, 34> entries{};  ///< by slot: 16 references and the coded picture, as two fields
        uint16_t longTermUsed = 0;           ///< a bit for each long-term index that has a picture
        uint16_t longTermAllowed = 0;        ///< a bit for each long-term index that pictures may refer to
        bool needsLongTerm = false;          ///< the next picture must refer to one of `longTermAllowed`
        uint32_t requestedLongTerm = kNone;  ///< index that the application wants for the next picture
    };

    /// `longTermCount`: all long-term references, also the one that `LayeredGopManager` keeps for the lowest
    /// layer. `motionBytes`: size of the motion data, which lies before the first slot.
    GopManagerBase(const Session& session, uint32_t longTermCount, uint32_t motionBytes, uint16_t firstIdrId,
                   PictureSink& sink);
    GopManagerBase(const GopManagerBase&) = default;
    GopManagerBase& operator=(const GopManagerBase&) = delete;

    /// Chooses the references of `record`, and whether it is one itself. False if there are none.
    virtual bool SelectReferences(PictureRecord& record, References& references) = 0;
    /// Updates references and counters after `record` was coded.
    virtual void AfterPicture(const PictureRecord& record) = 0;
    /// Long-term index for a reference for which the application hasn't asked for one.
    virtual uint32_t UsualLongTermIndex(const PictureRecord&) const { return FirstUnusedLongTerm(); }
    /// Drops the short-term references that the derived class has remembered.
    virtual void DropShortTermReferences() = 0;

    bool Process(PictureRecord& record);
    bool SetLongTermRequest(const PictureRequest& request, PictureType type);
    uint32_t FindLongTerm(bool bottomField) const;
    uint32_t FrameNumberOf(uint32_t slot) const {
        return slot == kNone ? kNone : dpb_.entries[slot].frameNumber;
    }
    uint32_t FirstUnusedLongTerm() const { return static_cast<uint32_t>(std::countr_one(dpb_.longTermUsed)); }
    uint32_t LongTermIndexOf(const PictureRecord& record) const;
    /// Number of slots for short-term references, without that of the picture that is being coded.
    uint32_t FreeReferenceCount() const { return slotCount_ - longTermCount_ - 1; }

    Session session_;
    uint32_t longTermCount_;
    uint32_t fieldFactor_;  ///< coded pictures of a frame: 1, or 2 for fields
    uint32_t slotCount_;    ///< slots that the reference buffer has
    PictureSink* sink_;
    Dpb dpb_;

private:
    void AddReferences(PictureRecord& record, const References& references) const;
    bool TakeSlot(PictureRecord& record);
    bool MarkLongTerm(PictureRecord& record, size_t& markings);
};

/// The count to which a picture belongs. `isInRefresh`: it is part of a periodic intra refresh.
TypeCountIndex CountIndexOf(PictureType type, bool isInRefresh);

/// The most pictures that are played through to count the coming ones. For longer periods, `ExtendCounts`
/// scales the counts of the `played` pictures up to `coming` ones.
inline constexpr uint32_t kMostCountedAhead = 16384;
void ExtendCounts(TypeCounts& counts, uint32_t played, uint32_t coming);

}  // namespace mmd::first
