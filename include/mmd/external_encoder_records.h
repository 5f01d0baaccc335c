#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/encoder_records.h"

// The interface `EncoderInterface::External`: an application brings an encoder library of its own, which
// drives the encode engines itself. It prepares commands and lists surfaces, which come with the command, and
// hears of each submission that is done. GPUs from family 142 on have such engines.

namespace mmd {

enum class ExternalCommand : uint32_t {
    GetVersion = 1,     ///< address for the version, 7
    ListEngines = 2,    ///< address for an `ExternalEngines`
    CreateSession = 3,  ///< address of an `ExternalSessionRequest`; address for the session's name
    DestroySession = 4,
    Submit = 5,             ///< session; address of an `ExternalSubmission` with `ExternalPicture`s
    LoadLibrary = 6,        ///< address for the name of "vyrenc64.dll", which the library loads
    FreeLibrary = 7,        ///< that name
    SubmitWithBuffers = 8,  ///< as `Submit`, with `ExternalResource`s
    QueryEngine = 9,        ///< anything but 0; address for two words
    SetWorkload = 10,       ///< session; macroblocks in a second, for which clocks rise
    ClearWorkload = 11,     ///< session
};

enum class ExternalStatus : uint32_t {
    Ok = 0,
    Failed = 0x80000001,
    InvalidArgument = 0x80000002,
    OutOfMemory = 0x80000003,
    Busy = 0x80000005,
};

struct ExternalCommandRecord {
    ExternalCommand number{};
    ExternalStatus status{};  ///< out
    uint64_t first = 0;
    uint64_t second = 0;
};
static_assert(sizeof(ExternalCommandRecord) == 24);

struct ExternalEngines {
    struct Engine {
        uint32_t type = 0;
        uint32_t words[4]{};
        uint32_t encoders = 0;
    };

    uint32_t family = 0;
    uint32_t revision = 0;
    uint32_t device = 0;
    uint32_t count = 0;
    Engine engines[4];
};
static_assert(sizeof(ExternalEngines) == 112);

struct ExternalSessionRequest {
    uint32_t engine = 0;  ///< its place in the list
    uint32_t kind = 1;    ///< 1, 2, 4 or 8: one of its parts
    void* context = nullptr;
    /// Called on a thread of the library's with the number of each submission that is done, from 1 on. The call
    /// that ends the session waits for it, so it mustn't wait for another call.
    void (*onDone)(void* context, uint64_t submission) = nullptr;
};
static_assert(sizeof(ExternalSessionRequest) == 24);

struct ExternalSubmission {
    const void* commands = nullptr;
    uint32_t bytes = 0;          ///< up to 16,384
    uint32_t resourceCount = 0;  ///< up to 64
    const void* resources = nullptr;
};
static_assert(sizeof(ExternalSubmission) == 24);

/// What the engine is told of a surface. Those that are shared are kept from other engines meanwhile.
struct ExternalPicture {
    static constexpr uint32_t kShared = 5;

    uint32_t reserved[4]{};
    uint32_t value = 0;
    uint32_t kind = 0;
};
static_assert(sizeof(ExternalPicture) == 24);

struct ExternalResource {
    enum Flags : uint32_t { kIsShared = 1, kIsBuffer = 2 };

    uint32_t reserved0[2]{};
    uint32_t offset = 0;  ///< of what is meant, in a buffer
    uint32_t reserved12 = 0;
    uint32_t value = 0;
    uint32_t reserved20 = 0;
    uint32_t flags = 0;
    uint32_t reserved28 = 0;
};
static_assert(sizeof(ExternalResource) == 32 && offsetof(ExternalResource, flags) == 24);

/// The one command of `EncoderInterface::Libraries`, which only loads "vyrkel64.dll".
struct LibraryCommandRecord {
    struct Answer {
        uint64_t reserved = 0;
        uint64_t library = 0;
    };

    static constexpr uint32_t kLoad = 1;

    uint32_t number = kLoad;
    ClientStatus status{};  ///< out
    uint64_t reserved8 = 0;
    Answer* answer = nullptr;
};
static_assert(sizeof(LibraryCommandRecord) == 24 && offsetof(LibraryCommandRecord, answer) == 16);

}  // namespace mmd
