#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/first/pictures/gop_manager_base.h"

namespace mmd::first {

/// Chooses types and references of ordinary streams, puts B pictures behind the picture that they need, and
/// keeps the numbers of the stream.
///
/// All that a picture changes is flat, so looking ahead and undoing are copies.
class GopManager final : public GopManagerBase {
public:
    static constexpr uint32_t kMaxQueue = 64;

    struct Session {
        uint32_t width = 0, height = 0;
        uint32_t pitch = 0;  ///< of the reference buffer
        bool field = false;
        bool allowsB = false;
        uint32_t references = 1;
        uint32_t longTermCount = 0;
        /// Pictures that can wait for a later one. The engine has to have room for them all at once.
        uint32_t mostWaiting = kMaxQueue;
    };

    GopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink);

    bool Configure(const GopConfig& config) override;
    bool AddPicture(const PictureRequest& request) override;
    void BeginAnew() override { state_.beginsAnew = true; }
    bool Flush(bool endFlagA, bool endFlagB) override;
    uint32_t QueuedPictureCount() const override { return state_.queued; }
    bool IsWithinFrame() const override { return session_.field && !IsFirstField(); }
    uint32_t GetBFrameCount() const override { return config_.bFrames; }

private:
    struct Queued {
        PictureRequest request;
        uint32_t orderCount = 0;
        PictureType type = PictureType::B;
    };
    /// What the choice of a type changes.
    struct Plan {
        bool recounts = true;
        uint32_t refreshRemaining = 0;
        PictureType pendingType{};
        bool beginsAnew = false;  ///< with the next frame
    };
    struct State : Plan {
        uint32_t pictures = 0;    ///< since the start
        uint32_t orderCount = 0;  ///< of the next picture to be shown
        uint32_t frames = 0;      ///< references since the last IDR picture
        std::array<uint32_t, 4> remaining{};
        uint32_t refreshCountdown = 0;
        bool hasNewHeaders = false;  ///< that decoders only take in front of an IDR picture
        bool expectsBottom = false;
        /// The first `due` of the queued pictures can be coded: what they need has been.
        std::array<Queued, kMaxQueue + 1> queue{};
        uint32_t queued = 0, due = 0, batch = 0;

        PictureType last{};  ///< type of the last picture that was coded
        uint32_t lastShortTerm = kNone;
        std::array<uint32_t, 2> past{kNone, kNone}, future{kNone, kNone};  ///< anchors of each parity
        uint32_t parity = 0;
    };
    struct Snapshot {
        Dpb dpb;
        State state;
    };

    static Places PlacesOf(const Session& session);
    static uint32_t ColocatedBytes(const Session& session);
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
    struct Choice {
        PictureType type{};
        bool recounts = false;
    };
    Choice ChooseType(PictureRequest& request);
    PictureType BeginPeriods(PictureRequest& request);
    void KeepWish(const PictureRequest& request);
    void TakeWish(const PictureRequest& request, Choice& choice);
    bool BeginsCount(bool isSecondField);
    PictureType FitIntoFrame(PictureType type, bool isSecondField) const;
    bool FollowsDisposable() const { return state_.last == PictureType::Disposable && state_.queued == 0; }
    bool WaitsForAnchor(PictureType type) const;
    bool Queue(const PictureRequest& request);
    bool CodeWaiting(const PictureRequest& request);
    bool CodeWaitingField();
    void MakeDue(bool endFlagA, bool endFlagB);
    bool CodeDue();
    bool CodeDirect(const PictureRequest& given);
    bool Emit(const PictureRequest& request, uint32_t order, PictureType type);
    bool SelectReferences(PictureRecord& record, References& references) override;
    void ShiftAnchors(uint32_t parity, References& references);
    void AfterPicture(const PictureRecord& record) override;
    void ForgetShortTerm() override;
    bool LookAhead(const PictureRequest& request, PictureType type);
    bool IsFirstField() const { return session_.field && state_.orderCount % 2 == 0; }

    Session session_;
    GopConfig config_;
    uint32_t bottomColocated_;
    bool canGoBack_ = true;  ///< who only looks ahead needn't, which saves much copying
    State state_;
};

}  // namespace mmd::first
