#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/first/pictures/gop_manager_base.h"

namespace mmd::first {

/// A picture that waits for its anchor.
struct QueuedPicture {
    PictureRequest request;
    uint32_t orderCount = 0;
    PictureType type = PictureType::B;
};

/// The part of a `GopManager`'s state that changes when it chooses a picture's type. To find out only what
/// type a picture would get, the manager restores this part.
struct GopPlan {
    bool recounts = true;           ///< rate control needs new counts of the coming pictures
    uint32_t refreshRemaining = 0;  ///< pictures left of a periodic intra refresh; all of them are P
    PictureType pendingType{};      ///< type that came with a second field: it is for the next frame
    bool restartsWithIdr = false;   ///< the next frame is an IDR picture
};

/// What a `GopManager` remembers of the stream. It has no pointers, so that copies can undo a picture that
/// failed, or serve to count the coming pictures.
struct GopState : GopPlan {
    uint32_t pictures = 0;          ///< taken since the start, including queued ones
    uint32_t orderCount = 0;        ///< POC of the next input picture: even for first fields
    uint32_t referenceCount = 0;    ///< references since the last IDR picture, fields counted singly
    TypeCounts remaining{};         ///< coming pictures, for rate control
    uint32_t refreshCountdown = 0;  ///< pictures left of an intra refresh on request
    bool hasNewHeaders = false;     ///< SPS or PPS have changed: they wait for an IDR picture
    bool expectsBottom = false;     ///< the next field must be a bottom one

    /// The first `queued` entries wait for an anchor. There is space for one more than `kMaxQueue`, as
    /// that limit isn't checked for second fields.
    std::array<QueuedPicture, GopManagerBase::kMaxQueue + 1> queue{};
    uint32_t queued = 0;
    uint32_t due = 0;     ///< first ones of `queue` that can be coded, as their anchor has been
    uint32_t bCount = 0;  ///< B pictures between the last two anchors

    PictureType last{};              ///< type of the last picture that was coded
    uint32_t lastShortTerm = kNone;  ///< slot of the newest short-term reference
    // Slots of the anchors before and after the B pictures. [1] is for second fields.
    std::array<uint32_t, 2> past{kNone, kNone}, future{kNone, kNone};
    uint32_t fieldIndex = 0;  ///< index in these for the next coded picture
};

/// The GOP manager for streams without temporal layers. P and I pictures are anchors: B pictures wait in a
/// queue until the anchor after them was coded, and refer to the anchors on both sides. Each input picture is
/// a frame or a field. Both fields of a frame are coded alike, but have separate anchors.
class GopManager final : public GopManagerBase {
public:
    GopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink);

    bool Configure(const GopConfig& config) override;
    bool AddPicture(const PictureRequest& request) override;
    void RestartWithIdr() override { state_.restartsWithIdr = true; }
    bool Flush(EndFlags end = {}) override;
    uint32_t QueuedPictureCount() const override { return state_.queued; }
    bool IsWithinFrame() const override { return IsSecondField(); }
    uint32_t GetBFrameCount() const override { return config_.bFrames; }

private:
    struct Snapshot {
        Dpb dpb;
        GopState state;
    };

    static uint32_t ColocatedBytes(const Session& session);
    /// Copies what a picture can change, for `Restore`. Empty if `looksAhead_`.
    std::optional<Snapshot> Save() const {
        return looksAhead_ ? std::nullopt : std::optional(Snapshot{dpb_, state_});
    }
    void Restore(const std::optional<Snapshot>& snapshot) {
        if (!snapshot) return;
        dpb_ = snapshot->dpb;
        state_ = snapshot->state;
    }

    bool GiveUpField(const PictureRequest& next);
    bool Take(const PictureRequest& request);
    /// A picture's type, and whether rate control needs new counts of the coming pictures.
    struct Choice {
        PictureType type{};
        bool recounts = false;
    };
    Choice ChooseType(PictureRequest& request);
    PictureType BeginPeriods(PictureRequest& request);
    void DeferRequestedType(const PictureRequest& request);
    void ApplyRequestedType(const PictureRequest& request, Choice& choice);
    bool NeedsRecount();
    PictureType FitIntoFrame(PictureType type) const;
    bool FollowsDisposable() const { return state_.last == PictureType::Disposable && state_.queued == 0; }
    bool WaitsForAnchor(PictureType type) const;
    bool CodeQueuedBefore(const PictureRequest& request);
    void MakeDue(EndFlags end);
    bool CodeDue();
    bool CodeDirect(const PictureRequest& given);
    bool EmitQueued(const QueuedPicture& picture);
    bool Emit(const PictureRequest& request, uint32_t order, PictureType type);
    bool SelectReferences(PictureRecord& record, References& references) override;
    bool SelectForB(PictureRecord& record, References& references) const;
    void ShiftAnchors(uint32_t fieldIndex, References& references);
    void AfterPicture(const PictureRecord& record) override;
    void DropShortTermReferences() override;
    bool LookAhead(const PictureRequest& request, PictureType type);
    // Of the next input picture. Both are false for frames.
    bool IsFirstField() const { return session_.field && state_.orderCount % 2 == 0; }
    bool IsSecondField() const { return session_.field && state_.orderCount % 2 != 0; }

    GopConfig config_;
    uint32_t bottomColocated_;  ///< offset of the motion data of bottom fields
    bool looksAhead_ = false;   ///< this is a copy for `LookAhead`: it needn't undo pictures that fail
    GopState state_;
};

}  // namespace mmd::first
