#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/first/pictures/gop_manager_base.h"

namespace mmd::first {

/// The GOP manager for streams without temporal layers. P and I pictures are anchors: B pictures wait in a
/// queue until the anchor after them was coded, and refer to the anchors on both sides. Each input picture is
/// a frame or a field. Both fields of a frame are coded alike, but have separate anchors.
///
/// `State` has no pointers: a copy undoes a picture that failed, and a copy of the whole manager can play the
/// coming pictures through, to count them for rate control.
class GopManager final : public GopManagerBase {
public:
    static constexpr uint32_t kMaxQueue = 64;

    struct Session {
        uint32_t width = 0, height = 0;
        uint32_t pitch = 0;  ///< of the reference buffer, in bytes
        bool field = false;
        bool allowsB = false;
        uint32_t references = 1;  ///< reference frames
        uint32_t longTermCount = 0;
        /// The most pictures that may wait for an anchor. The engine must have room for all of them at once.
        uint32_t mostQueued = kMaxQueue;
    };

    GopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink);

    bool Configure(const GopConfig& config) override;
    bool AddPicture(const PictureRequest& request) override;
    void RestartWithIdr() override { state_.restartsWithIdr = true; }
    bool Flush(bool ends, bool endsToo) override;
    uint32_t QueuedPictureCount() const override { return state_.queued; }
    bool IsWithinFrame() const override { return session_.field && !IsFirstField(); }
    uint32_t GetBFrameCount() const override { return config_.bFrames; }

private:
    /// A picture that waits for its anchor.
    struct Queued {
        PictureRequest request;
        uint32_t orderCount = 0;
        PictureType type = PictureType::B;
    };
    /// The part of the state that `ChooseType` changes. `CodeQueuedBefore` restores it, as it only asks.
    struct Plan {
        bool recounts = true;           ///< rate control needs new counts
        uint32_t refreshRemaining = 0;  ///< pictures left of a periodic intra refresh; all of them are P
        PictureType pendingType{};      ///< type that came with a second field: it is for the next frame
        bool restartsWithIdr = false;   ///< the next frame is an IDR picture
    };
    struct State : Plan {
        uint32_t pictures = 0;    ///< taken since the start, including queued ones
        uint32_t orderCount = 0;  ///< POC of the next input picture
        uint32_t frames = 0;      ///< references since the last IDR picture, fields counted singly
        std::array<uint32_t, 4> remaining{};  ///< coming I, P, B and refresh pictures, for rate control
        uint32_t refreshCountdown = 0;        ///< pictures left of an intra refresh on request
        bool hasNewHeaders = false;           ///< SPS or PPS have changed: they wait for an IDR picture
        bool expectsBottom = false;           ///< the next field must be a bottom one
        /// Pictures that wait for an anchor: `queued` ones, of which the first `due` can be coded, as their
        /// anchor has been. `batch`: number of B pictures between the last two anchors. There is space for
        /// one more than `kMaxQueue`, as that limit isn't checked for second fields.
        std::array<Queued, kMaxQueue + 1> queue{};
        uint32_t queued = 0, due = 0, batch = 0;

        PictureType last{};  ///< type of the last picture that was coded
        /// Slot of the newest short-term reference.
        uint32_t lastShortTerm = kNone;
        /// Slots of the anchors before and after the B pictures, for first and for second fields.
        std::array<uint32_t, 2> past{kNone, kNone}, future{kNone, kNone};
        uint32_t parity = 0;  ///< index into these: 1 for a second field
    };
    struct Snapshot {
        Dpb dpb;
        State state;
    };

    static BufferLayout LayoutOf(const Session& session);
    static uint32_t ColocatedBytes(const Session& session);
    /// Copies what a picture can change, for `Restore`. Empty in copies of the manager that only look ahead.
    std::optional<Snapshot> Save() const {
        if (!canGoBack_) return {};
        return Snapshot{dpb_, state_};
    }
    void Restore(const std::optional<Snapshot>& snapshot) {
        if (!snapshot) return;
        dpb_ = snapshot->dpb;
        state_ = snapshot->state;
    }

    bool CanGiveUpField() const;
    void GiveUpField();
    bool Take(const PictureRequest& request);
    /// A picture's type, and whether rate control needs new counts for it.
    struct Choice {
        PictureType type{};
        bool recounts = false;
    };
    Choice ChooseType(PictureRequest& request);
    PictureType BeginPeriods(PictureRequest& request);
    void DeferRequestedType(const PictureRequest& request);
    void ApplyRequestedType(const PictureRequest& request, Choice& choice);
    bool NeedsRecount(bool isSecondField);
    PictureType FitIntoFrame(PictureType type, bool isSecondField) const;
    bool FollowsDisposable() const { return state_.last == PictureType::Disposable && state_.queued == 0; }
    bool WaitsForAnchor(PictureType type) const;
    bool Queue(const PictureRequest& request);
    bool CodeQueuedBefore(const PictureRequest& request);
    bool CodeQueuedField();
    void MakeDue(bool ends, bool endsToo);
    bool CodeDue();
    bool CodeDirect(const PictureRequest& given);
    bool Emit(const PictureRequest& request, uint32_t order, PictureType type);
    bool SelectReferences(PictureRecord& record, References& references) override;
    void ShiftAnchors(uint32_t parity, References& references);
    void AfterPicture(const PictureRecord& record) override;
    void DropShortTermReferences() override;
    bool LookAhead(const PictureRequest& request, PictureType type);
    bool IsFirstField() const { return session_.field && state_.orderCount % 2 == 0; }

    Session session_;
    GopConfig config_;
    uint32_t bottomColocated_;  ///< offset of the motion data of bottom fields
    bool canGoBack_ = true;     ///< false in a copy that only looks ahead, which saves much copying
    State state_;
};

}  // namespace mmd::first
