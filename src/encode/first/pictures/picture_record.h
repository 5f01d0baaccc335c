#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "programs/engines/first_encoder/packets.h"

namespace mmd::first {

namespace engine = programs::first_encoder;
using engine::ListChange, engine::Marking;

inline constexpr uint32_t kNone = 0xFFFFFFFF;

enum class PictureType : uint32_t { Automatic = 0, Idr = 1, I = 2, P = 3, B = 4, Disposable = 5 };

/// What an application wants of a picture.
struct PictureRequest {
    uint32_t frameId = 0;
    PictureType type = PictureType::Automatic;
    bool beginsAnew = false;  ///< an IDR picture in any case, since decoders can't go on
    bool bottomField = false;
    bool insertsHeaders = false;
    bool insertsMoreHeaders = false;
    bool option = false;
    bool endFlagA = false, endFlagB = false;
    /// From now on only these long-term pictures may be referred to.
    std::optional<uint16_t> longTermMask;
    /// Where to keep the picture for long.
    std::optional<uint32_t> longTermIndex;
    std::array<bool, 3> referenceUse{};
    bool direct = false;  ///< coded by itself, outside of the stream's order
    bool refresh = false;
    /// The application wants it as decoders see it. The engine knows that of pictures that others need.
    bool isGivenBack = false;

    void BeginAnew() {
        type = PictureType::Idr;
        beginsAnew = insertsHeaders = insertsMoreHeaders = true;
        if (longTermIndex) longTermIndex = 0;  // such a picture can't have another one
    }
};

/// A picture that later ones may refer to, and where the engine keeps it.
struct DpbEntry {
    bool inUse = false;
    bool bottomField = false;
    uint32_t frameId = 0;
    uint32_t lumaOffset = kNone, chromaOffset = kNone;
    PictureType type{};
    uint32_t frameNumber = 0;
    uint32_t orderCount = 0;
    uint32_t longTermIndex = kNone;
};

/// All that a picture's place in the stream decides.
struct PictureRecord {
    PictureRequest request;
    bool field = false;
    PictureType type{};
    uint16_t idrId = 0;
    bool baseMark = false;
    bool isReference = false;
    uint32_t layer = 0;
    std::array<ListChange, 4> list0{}, list1{};
    std::array<Marking, 4> markings{};
    std::array<DpbEntry, 3> references{};  ///< of the first list, none, of the second list
    std::array<uint32_t, 3> referenceSlots{kNone, kNone, kNone};
    std::array<uint32_t, 4> layerOffsets{kNone, kNone, kNone, kNone};
    uint32_t lumaOffset = 0, chromaOffset = 0;
    uint32_t colocatedOffset = 0;
    uint32_t slot = kNone;
    uint32_t frameNumber = 0;
    uint32_t orderCount = 0;
    /// Pictures to come of the counting period: I, P, B and those of a refresh.
    std::array<uint32_t, 4> remaining{};
    uint32_t refreshRemaining = 0;
    uint32_t refreshFirst = 0, refreshCount = 0;
};

class PictureSink {
public:
    virtual ~PictureSink() = default;
    /// False leaves everything as if the picture had never come.
    virtual bool Submit(const PictureRecord& picture) = 0;
};

}  // namespace mmd::first
