#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <optional>
#include <span>
#include <vector>

#include "encode/framework/allocation_pool.h"
#include "encode/framework/client_record.h"
#include "encode/framework/completion_worker.h"
#include "encode/framework/encode_stream.h"
#include "encode/framework/encode_submitter.h"
#include "encode/framework/engine_packets.h"
#include "platform/sync.h"

namespace mmd {

class AdapterInfo;

/// How a submission describes surfaces: as `ExternalPicture` or `ExternalResource` (which may be a buffer).
enum class ExternalResources { Pictures, PicturesAndBuffers };

/// A session on an encode engine for an application's own encoder library. The application submits commands
/// with the surfaces that they use. The session copies the commands into GPU memory, lists their addresses in
/// packets that the engine understands, and calls back when the engine has executed them.
class ExternalEncodeSession {
public:
    /// Called on a thread of the session's own, with the number of each submission that is done, from 1 on.
    struct Callback {
        using Function = void (*)(void* context, uint64_t submission);

        void* context = nullptr;
        Function function = nullptr;
    };
    struct Request {
        uint32_t engine = 0;      ///< index in the list of engines
        uint32_t engineKind = 0;  ///< which core of that engine: 1, 2, 4, or 8, which is the first one, too
        Callback callback{};
    };

    explicit ExternalEncodeSession(GpuDevice& device);
    ExternalEncodeSession(const ExternalEncodeSession&) = delete;
    ExternalEncodeSession& operator=(const ExternalEncodeSession&) = delete;

    static bool IsSupported(const AdapterInfo& info);
    static std::vector<size_t> ListEngines(const AdapterInfo& info);

    /// Opens the engine. To be called first.
    Status Init(const Request& request);
    /// Has the engine execute the commands in `submission`. `records`: how it describes `surfaces`.
    Status Submit(ClientRecord submission, ExternalResources records,
                  std::span<VideoSurface* const> surfaces);
    Status SetWorkload(uint32_t load) { return stream_->SetWorkload(load); }
    Status ClearWorkload() { return stream_->ClearWorkload(); }

private:
    /// A submission's commands in GPU memory, until the engine has executed them.
    struct Job {
        uint64_t number = 0;
        AllocationRef commands;
        std::optional<uint32_t> fence;  ///< signalled once they are done; empty if the host has refused one
    };
    /// A surface of a submission, as its record describes it.
    struct Resource {
        uint32_t value = 0;   ///< for the engine; only the application's library knows its meaning
        uint32_t offset = 0;  ///< into a buffer, in bytes
        bool isBuffer = false;
        bool isShared = false;  ///< graphics must not use it at the same time
    };

    static Resource ReadResource(ClientRecord record, ExternalResources records);
    Status WriteCommands(VideoSurface& buffer, ClientRecord submission);
    void AddResource(VideoSurface& surface, const Resource& resource);

    Job* FindJob(uint64_t number);
    bool WaitForJob(uint64_t number);
    void Notify(uint64_t number);
    void RecycleCompleted();

    GpuDevice& device_;
    Callback callback_;
    std::optional<EncodeStream> stream_;
    std::optional<EncodeSubmitter> submitter_;
    EnginePackets packets_;
    std::vector<VideoSurface*> shared_;  ///< of the present submission

    AllocationPool buffers_;  ///< for commands
    platform::Mutex lock_;    ///< guards `jobs_`
    std::list<Job> jobs_;
    uint64_t submitted_ = 0;                  ///< number of the last submission
    std::atomic<uint64_t> completed_ = 0;     ///< number of the last one that is done
    std::optional<CompletionWorker> worker_;  ///< waits for each job, and calls back
};

}  // namespace mmd
