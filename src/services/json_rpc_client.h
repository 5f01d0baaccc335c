#pragma once

#include <cstdint>

#include "services/json_writer.h"

namespace mmd {

class JsonReader;
class RealTimeMonitorClient;

/// Sends reports to a performance tool, each as a JSON remote call.
class JsonRpcClient {
public:
    explicit JsonRpcClient(RealTimeMonitorClient& link) : link_(link) {}

    /// Begins a report. The caller writes its content as a single value.
    JsonWriter& BeginReport();
    /// Ends and sends the report. Returns false if that fails; the report's number isn't used again.
    bool SendReport();

    /// Whether `response` is the tool's answer to report `id` and contains a result, which the reader is at
    /// afterwards. The library doesn't call this, as `RealTimeMonitorClient` only sends.
    static bool CheckResponse(JsonReader& response, int32_t id);

private:
    RealTimeMonitorClient& link_;
    JsonWriter writer_;
    int32_t nextId_ = 1;
};

}  // namespace mmd
