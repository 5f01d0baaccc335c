#pragma once

#include <array>
#include <cstdint>

#include "encode/h264first/picture_record.h"

namespace mmd {

/// How often a stream has which pictures. A period of 0 stands for never.
struct GopConfig {
    bool codesInOrder = false;  ///< picture order follows from the frame number
    uint32_t bFrames = 0;
    bool bReferences = true;
    uint32_t idrPeriod = 0, iPeriod = 0, headerPeriod = 0;
    uint32_t countingPeriod = 1024;
    bool counts = false;  ///< rate control wants to know what is to come
    uint32_t refreshPeriod = 0;
    uint32_t refreshUnits = 0;  ///< of each picture
    bool refreshOverlaps = false;
};

/// Turns pictures as they come into pictures as they are coded: chooses types and references, puts B pictures
/// behind the picture that they need, and keeps the numbers of the stream.
///
/// All that a picture changes is one flat state, so looking ahead and undoing are copies.
class QorGopManager {
public:
    static constexpr size_t kMaxQueue = 64;

    struct Session {
        uint32_t width = 0, height = 0;
        uint32_t pitch = 0;  ///< of the reference buffer
        bool field = false;
        bool secondFieldIsI = false;
        bool allowsB = false;
        uint32_t references = 1;
        uint32_t longTermCount = 0;
    };

    QorGopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink);

    /// False when the parts contradict each other.
    bool Configure(const GopConfig& config);
    /// Codes the picture, or keeps it until the one that it needs has come. False: the picture was not taken.
    bool AddPicture(const PictureRequest& request);
    /// Codes what is kept.
    bool Flush(bool endFlagA, bool endFlagB);

    uint32_t QueuedPictureCount() const { return state_.queued; }
    uint32_t GetBFrameCount() const { return config_.bFrames; }
    uint16_t NextIdrId() const { return state_.nextIdrId; }
    /// What the engine is told of a number of B pictures.
    static uint32_t FrameNumberBits(uint32_t bFrames);

private:
    struct Queued {
        PictureRequest request;
        uint32_t order = 0;
        PictureType type = PictureType::B;
    };
    struct State {
        uint16_t nextIdrId = 0;
        uint32_t pictures = 0;  ///< since the start
        uint32_t order = 0;     ///< of the next picture to be shown
        uint32_t frames = 0;    ///< references since the last IDR picture
        std::array<uint32_t, 4> remaining{};
        bool recounts = true;
        uint32_t refreshRemaining = 0, refreshCountdown = 0;
        uint32_t pendingType = 0;
        bool expectsBottom = false;
        /// The first `due` of the queued pictures can be coded: what they need has been.
        std::array<Queued, kMaxQueue + 1> queue{};
        uint32_t queued = 0, due = 0, batch = 0;

        std::array<DpbEntry, 34> dpb{};
        uint16_t longTermUsed = 0, longTermAllowed = 0;
        bool longTermSet = false;
        uint32_t requestedLongTerm = kNone;
        uint32_t lastShortTerm = kNone;
        std::array<uint32_t, 2> past{kNone, kNone}, future{kNone, kNone};  ///< anchors of each parity
        uint32_t parity = 0;
    };
    /// What a picture refers to, and what it makes superfluous.
    struct References {
        uint32_t list0 = kNone, list1 = kNone;
        bool isLatest = true;
        uint32_t released = kNone;
        bool unmarks = false;
    };

    bool Take(const PictureRequest& request);
    PictureType ChooseType(PictureRequest& request, bool& recounts);
    bool SetLongTermRequest(const PictureRequest& request, PictureType type);
    bool Queue(const PictureRequest& request);
    void MakeDue(bool endFlagA, bool endFlagB);
    bool CodeDue();
    bool Emit(const PictureRequest& request, uint32_t order, PictureType type);
    bool Process(PictureRecord& record);
    bool SelectReferences(PictureRecord& record, References& references);
    void ShiftAnchors(uint32_t parity, References& references);
    bool MarkLongTerm(PictureRecord& record, uint32_t slot, size_t& markings);
    void AfterPicture(const PictureRecord& record);
    void ReleaseShortTerm();
    bool LookAhead(const PictureRequest& request, PictureType type);
    uint32_t FieldFactor() const { return session_.field ? 2 : 1; }
    bool IsFirstField() const { return session_.field && state_.order % 2 == 0; }

    Session session_;
    GopConfig config_;
    PictureSink* sink_;
    uint32_t pictureCount_;
    uint32_t bottomColocated_ = 0;
    State state_;
};

}  // namespace mmd
