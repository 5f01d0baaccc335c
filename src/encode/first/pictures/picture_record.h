#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "programs/engines/first_encoder/packets.h"

namespace mmd::first {

namespace engine = programs::first_encoder;
using engine::ListChange, engine::Marking;

/// No slot, offset, frame number or index.
inline constexpr uint32_t kNone = 0xFFFFFFFF;

/// Automatic: the GOP manager chooses. Disposable: a P picture that no other picture refers to.
enum class PictureType : uint32_t { Automatic = 0, Idr = 1, I = 2, P = 3, B = 4, Disposable = 5 };

/// The application's two flags for the last picture of a stream. The engine gets both. With `first`, the
/// picture never becomes a B picture, as these wait for a later picture.
struct EndFlags {
    bool first = false, second = false;
};
/// Restrictions for the engine while it codes a picture.
struct EngineUse {
    bool onePipe = false;              ///< only one of the engine's two pipes is used
    bool withoutOffloading = false;    ///< no macroblocks are left to other hardware
    bool protectedReferences = false;  ///< references are in protected memory
};

/// How an application wants a picture to be coded.
struct PictureRequest {
    uint32_t frameId = 0;  ///< the number that the application gets for it
    PictureType type = PictureType::Automatic;
    /// Decoders need an IDR picture to continue, so this one becomes it, even during an intra refresh.
    bool forcesIdr = false;
    bool bottomField = false;
    bool followsRefused = false;      ///< the field before it was refused, and may not come again
    bool insertsHeaders = false;      ///< SPS and PPS come before the picture
    bool insertsMoreHeaders = false;  ///< further headers come, too; only the engine knows which
    bool option = false;              ///< passed on to the engine
    EndFlags end;                     ///< the stream ends with the picture
    /// A bit for each long-term reference that pictures may still refer to. All other references are dropped.
    std::optional<uint16_t> longTermMask;
    /// Index under which the picture becomes a long-term reference.
    std::optional<uint32_t> longTermIndex;
    EngineUse engineUse;
    /// The picture is coded at once and on its own: it refers to surfaces that the application sends with it,
    /// and no other picture refers to it.
    bool direct = false;
    bool refresh = false;  ///< an intra refresh begins
    /// The application wants the reconstructed picture, which the engine doesn't make of disposable pictures.
    bool wantsReconstructed = false;

    /// Makes it an IDR picture with all headers, whatever the application or the periods say.
    void ForceIdr() {
        type = PictureType::Idr;
        forcesIdr = insertsHeaders = insertsMoreHeaders = true;
        if (longTermIndex) longTermIndex = 0;  // the only index that an IDR picture can have
    }
};

/// A slot of the engine's reference buffer, with the picture in it that later ones may refer to.
struct DpbEntry {
    bool inUse = false;  ///< false: the slot is free
    bool bottomField = false;
    uint32_t frameId = 0;
    uint32_t lumaOffset = kNone, chromaOffset = kNone;
    PictureType type{};
    uint32_t frameNumber = 0;        ///< frame_num before it wraps
    uint32_t orderCount = 0;         ///< picture order count (POC)
    uint32_t longTermIndex = kNone;  ///< `kNone`: a short-term reference
};

/// Numbers of pictures for rate control: I, P and B pictures, and P pictures of a periodic intra refresh.
using TypeCounts = std::array<uint32_t, 4>;
enum TypeCountIndex : uint32_t { kCountOfI = 0, kCountOfP = 1, kCountOfB = 2, kCountOfRefresh = 3 };

/// A picture as a GOP manager has decided to code it.
struct PictureRecord {
    /// Indices in `references` and `referenceSlots`. The engine expects nothing at index 1.
    enum ReferenceIndex : uint32_t { kFromList0 = 0, kFromList1 = 2 };

    PictureRequest request;
    bool field = false;  ///< the picture is a field
    PictureType type{};
    uint16_t idrId = 0;  ///< idr_pic_id
    bool isReference = false;
    uint32_t layer = 0;  ///< temporal layer; 0 is the lowest
    /// ref_pic_list_modification and memory_management_control_operations. Lists end with a `kEnd`.
    std::array<ListChange, 4> list0{}, list1{};
    std::array<Marking, 4> markings{};
    std::array<DpbEntry, 3> references{};  ///< what the picture refers to, by `ReferenceIndex`
    std::array<uint32_t, 3> referenceSlots{kNone, kNone, kNone};
    // Where the engine keeps the reconstructed picture and its motion data, in bytes of the reference buffer.
    uint32_t lumaOffset = 0, chromaOffset = 0;
    uint32_t colocatedOffset = 0;
    uint32_t slot = kNone;     ///< the slot with these offsets
    uint32_t frameNumber = 0;  ///< as in `DpbEntry`
    uint32_t orderCount = 0;
    /// Pictures left in the present counting period (`GopConfig::countingPeriods`), with this one.
    TypeCounts remaining{};
    /// Pictures left of a periodic intra refresh, whose columns the engine chooses itself; 0: there is none.
    uint32_t refreshRemaining = 0;
    /// Columns of macroblocks that are intra coded for a refresh on request; none if the count is 0.
    uint32_t refreshFirst = 0, refreshCount = 0;
};

/// Gets the pictures of a GOP manager in coding order.
class PictureSink {
public:
    virtual ~PictureSink() = default;
    /// False if the picture can't be coded. One that was queued is submitted again later, others are dropped.
    virtual bool Submit(const PictureRecord& picture) = 0;
};

}  // namespace mmd::first
