#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/hevc_headers.h"
#include "encode/newer/pictures/refresh_schedule.h"
#include "services/status.h"

namespace mmd {

/// Decides what each picture of an HEVC stream becomes: its type, layer and order, what it is predicted from
/// and what stays in memory. All that it remembers is one value.
class HevcReferences {
public:
    static constexpr uint32_t kMostLongTerm = 16;
    static constexpr uint32_t kMostSlots = kMostLongTerm + 4;

    struct Settings {
        /// The decode engine's own interface has other rules.
        bool isInterface106 = false;
        uint32_t layers = 1, activeLayers = 1;
        uint32_t longTermSlots = 0;
        bool keepsLongTerm = false;  ///< what one picture may not refer to, later ones may again
        uint32_t idrInterval = 1;    ///< in intra pictures; 0: only on request
        RefreshSchedule::Settings refresh{};

        /// Pictures that decoders keep besides the current one.
        uint32_t MaxReferences() const;
        uint32_t Slots() const { return MaxReferences() + 1; }
    };

    struct Request {
        enum Type : uint32_t { kAutomatic = 0, kIdr = 1, kIntra = 2, kPredicted = 3, kOtherPredicted = 4 };

        uint32_t type = kAutomatic;
        uint32_t number = 0;
        uint32_t activeLayers = 1;
        bool hasNewSets = false;               ///< that decoders only take in front of an IDR picture
        std::optional<uint32_t> keepAs;        ///< the next picture of layer 0 gets this long-term index
        std::optional<uint32_t> longTermMask;  ///< the picture may only refer to these long-term pictures
    };

    struct Picture {
        HevcPictureType type = HevcPictureType::Idr;
        uint32_t kind = 0;  ///< 0 intra, 1 and 2 predicted
        uint32_t layer = 0;
        uint32_t orderCount = 0;
        std::optional<uint32_t> set;
        uint32_t slot = 0;
        std::optional<uint32_t> reference;                                ///< a slot
        std::array<HevcSliceHeader::LongTerm, kMostLongTerm> longTerm{};  ///< all that decoders keep
        uint32_t longTermCount = 0;
        std::optional<uint32_t> longTermIndex;      ///< the picture's own
        std::optional<uint32_t> longTermReference;  ///< what it is predicted from, if it could be chosen
        bool startsPeriod = false;
        RefreshSchedule::Columns refresh{};
        /// The picture that many orders on is whole again, also for those who join the stream here.
        std::optional<uint32_t> recoveryOrderCount{};
    };

    explicit HevcReferences(const Settings& settings) : settings_(settings) {
        state_.activeLayers = std::clamp(settings.activeLayers, 1u, settings.layers);
        state_.schedule = RefreshSchedule(settings.refresh);
    }

    /// A picture that can't become a long-term one is refused, and leaves its mark to the next one.
    void KeepLongTermMark(const Request& request);
    /// A refused request may leave things half done: put the state back then.
    Status Decide(const Request& request, Picture& picture);
    /// The next picture begins the stream once more.
    void BeginAnew() {
        state_.schedule.BeginAnew();
        state_.schedule.Request();
    }

    struct State {
        struct Slot {
            bool isUsed = false;
            uint32_t orderCount = 0;
        };

        std::array<Slot, kMostSlots> slots{};
        std::array<int8_t, kMostLongTerm> longTerm = Empty<kMostLongTerm>();  ///< slots
        std::array<int8_t, 9> pattern = Empty<9>();                           ///< slots, by position
        uint32_t usableLongTerm = 0;  ///< a bit for each to which pictures may refer, until told otherwise
        uint32_t activeLayers = 1;
        uint32_t position = 0;
        uint32_t anchorOrder = 0;
        RefreshSchedule schedule;
        uint32_t idrCounter = 0;  ///< intra pictures since the last IDR picture
        std::optional<uint32_t> keepAs;

    private:
        template <size_t kCount>
        static constexpr std::array<int8_t, kCount> Empty() {
            std::array<int8_t, kCount> slots{};
            slots.fill(-1);
            return slots;
        }
    };
    const State& GetState() const { return state_; }
    void SetState(const State& state) { state_ = state; }

private:
    uint32_t LayerAt(uint32_t position) const;
    uint32_t KindFor(uint32_t request) const;
    void Release(int8_t& slot);
    void ReleasePattern();
    void ReleaseLongTerm(uint32_t keptMask);
    void BeginPattern(bool isIdr);
    void ChooseReference(const Request& request, Picture& picture);
    void ReleaseUnneeded(const Picture& picture);
    void ListLongTerm(Picture& picture) const;
    uint32_t FreeSlot() const;
    void Keep(Picture& picture);
    void Advance(const Picture& picture);

    const Settings settings_;
    State state_;
};

}  // namespace mmd
