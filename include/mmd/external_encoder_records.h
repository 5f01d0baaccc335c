#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/encoder_records.h"

// The interface `EncoderInterface::External`: an application brings an encoder library of its own, which
// drives the encode engines itself. It writes the engines' commands, lists the surfaces that they use, and is
// notified when a submission is done. GPUs from family 142 on have such engines.

namespace mmd {

/// The commands. Comments give `ExternalCommandRecord::first`, then `second`.
enum class ExternalCommand : uint32_t {
    GetVersion = 1,   ///< address that the version is written to: 7
    ListEngines = 2,  ///< address that an `ExternalEngines` is written to
    /// Address of an `ExternalSessionRequest`; address that the session's handle is written to.
    CreateSession = 3,
    DestroySession = 4,  ///< session
    Submit = 5,          ///< session; address of an `ExternalSubmission` with `ExternalPicture`s
    LoadLibrary = 6,     ///< address that a handle of "vyrenc64.dll" is written to, which the library loads
    FreeLibrary = 7,     ///< that handle
    SubmitWithBuffers = 8,  ///< session; address of an `ExternalSubmission` with `ExternalResource`s
    QueryEngine = 9,        ///< anything but 0; address that two values of the engine are written to
    SetWorkload = 10,       ///< session; macroblocks per second, for which clocks are raised
    ClearWorkload = 11,     ///< session
};

/// The outcome of a command.
enum class ExternalStatus : uint32_t {
    Ok = 0,
    Failed = 0x80000001,
    InvalidArgument = 0x80000002,
    OutOfMemory = 0x80000003,
    Busy = 0x80000005,
};

/// A command of `External`.
struct ExternalCommandRecord {
    ExternalCommand number{};
    ExternalStatus status{};  ///< out
    uint64_t first = 0;
    uint64_t second = 0;
};
static_assert(sizeof(ExternalCommandRecord) == 24);

/// The GPU, and its engines.
struct ExternalEngines {
    /// A display pipe with its encode engines.
    struct Engine {
        uint32_t type = 0;  ///< always 3
        /// Type of the pipe, and three further values, from the host's record of the GPU.
        uint32_t words[4]{};
        uint32_t encoders = 0;  ///< a bit for each encode engine of the pipe
    };

    uint32_t family = 0;  ///< GPU family
    uint32_t revision = 0;
    uint32_t device = 0;  ///< PCI device id
    uint32_t count = 0;   ///< number of `engines`
    Engine engines[4];
};
static_assert(sizeof(ExternalEngines) == 112);

/// What a session is for.
struct ExternalSessionRequest {
    uint32_t engine = 0;      ///< index in `ExternalEngines::engines`
    uint32_t kind = 1;        ///< one bit of `Engine::encoders`
    void* context = nullptr;  ///< first argument of `onDone`
    /// Called on a thread of the library's when a submission is done, with its number, counted from 1; not
    /// null. `DestroySession` waits for the function to return, so it mustn't wait for other commands, or for
    /// a lock that their callers hold.
    void (*onDone)(void* context, uint64_t submission) = nullptr;
};
static_assert(sizeof(ExternalSessionRequest) == 24);

/// Commands for the engine.
struct ExternalSubmission {
    const void* commands = nullptr;  ///< copied before the call returns
    uint32_t bytes = 0;              ///< up to 16,384
    uint32_t resourceCount = 0;      ///< up to 64
    /// An `ExternalPicture` or `ExternalResource` for each surface that comes with the command.
    const void* resources = nullptr;
};
static_assert(sizeof(ExternalSubmission) == 24);

/// What a submission says about a surface. Graphics doesn't use the first surface with kind `kShared` at the
/// same time; for further ones, the application has to see to that.
struct ExternalPicture {
    static constexpr uint32_t kShared = 5;

    uint32_t reserved[4]{};
    uint32_t value = 0;  ///< passed on to the host with the reference to the surface
    uint32_t kind = 0;
};
static_assert(sizeof(ExternalPicture) == 24);

/// The same, in a newer form.
struct ExternalResource {
    enum Flags : uint32_t {
        kIsShared = 1,  ///< graphics doesn't use the surface at the same time
        kIsBuffer = 2   ///< it is a buffer: `offset` is valid
    };

    uint32_t reserved0[2]{};
    uint32_t offset = 0;  ///< bytes from the start of the buffer
    uint32_t reserved12 = 0;
    uint32_t value = 0;  ///< as in `ExternalPicture`
    uint32_t reserved20 = 0;
    uint32_t flags = 0;
    uint32_t reserved28 = 0;
};
static_assert(sizeof(ExternalResource) == 32 && offsetof(ExternalResource, flags) == 24);

/// The only command of `EncoderInterface::Libraries`: loads "vyrkel64.dll" for the application.
struct LibraryCommandRecord {
    struct Answer {
        uint64_t reserved = 0;
        uint64_t library = 0;  ///< handle of the loaded library
    };

    static constexpr uint32_t kLoad = 1;

    uint32_t number = kLoad;
    ClientStatus status{};  ///< out
    uint64_t reserved8 = 0;
    Answer* answer = nullptr;  ///< gets the result
};
static_assert(sizeof(LibraryCommandRecord) == 24 && offsetof(LibraryCommandRecord, answer) == 16);

}  // namespace mmd
