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

/// How a submission describes the surfaces that come with it.
enum class ExternalResources { Pictures, PicturesAndBuffers };

/// One engine stream of an application's own encoder library.
class ExternalEncodeSession {
public:
    /// Called on a thread of the session's own, with the number of each submission that is done.
    struct Callback {
        using Function = void (*)(void* context, uint64_t submission);

        void* context = nullptr;
        Function function = nullptr;
    };
    struct Request {
        uint32_t engine = 0;      ///< of those that are listed
        uint32_t engineKind = 0;  ///< one of its cores
        Callback callback{};
    };

    explicit ExternalEncodeSession(GpuDevice& device);
    ExternalEncodeSession(const ExternalEncodeSession&) = delete;
    ExternalEncodeSession& operator=(const ExternalEncodeSession&) = delete;

    static bool IsSupported(const AdapterInfo& info);
    /// The engines that the GPU has, by the places of their records.
    static std::vector<size_t> ListEngines(const AdapterInfo& info);

    Status Init(const Request& request);
    /// Has the engine execute the commands that `submission` names, on surfaces of the application's.
    Status Submit(ClientRecord submission, ExternalResources records,
                  std::span<VideoSurface* const> surfaces);
    Status SetWorkload(uint32_t load) { return stream_->SetWorkload(load); }
    Status ClearWorkload() { return stream_->ClearWorkload(); }

private:
    /// Commands of the application in GPU memory, until the engine has executed them.
    struct Job {
        uint64_t number = 0;
        AllocationRef commands;
        std::optional<uint32_t> fence;
    };
    struct Resource {
        uint32_t value = 0;
        uint32_t offset = 0;
        bool isBuffer = false;
        bool isShared = false;  ///< other engines keep off it meanwhile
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
    std::vector<VideoSurface*> shared_;

    AllocationPool buffers_;
    platform::Mutex lock_;  ///< guards the jobs
    std::list<Job> jobs_;
    uint64_t submitted_ = 0;
    std::atomic<uint64_t> completed_ = 0;
    std::optional<CompletionWorker> worker_;
};

}  // namespace mmd
