#pragma once

#include <cstdint>

#include "services/json_writer.h"

namespace mmd {

class JsonReader;
class RealTimeMonitorClient;

/// Reports to a performance tool in the form of remote calls.
class JsonRpcClient {
public:
    explicit JsonRpcClient(RealTimeMonitorClient& link) : link_(link) {}

    /// The caller writes the report as one value.
    JsonWriter& BeginReport();
    /// Each report has a number of its own, sent or not.
    bool SendReport();

    /// Whether the text answers the report `id` with a result, at which the reader then stands. For links
    /// that bring answers back; the present one only sends.
    static bool CheckResponse(JsonReader& response, int32_t id);

private:
    RealTimeMonitorClient& link_;
    JsonWriter writer_;
    int32_t nextId_ = 1;
};

}  // namespace mmd
