#include "services/json_rpc_client.h"

#include "services/json_reader.h"
#include "services/monitor_client.h"

namespace mmd {
namespace {

constexpr const char* kVersion = "2.0";

}  // namespace

/// Writes what comes before the report's content.
JsonWriter& JsonRpcClient::BeginReport() {
    writer_.Reset();
    writer_.BeginObject();
    writer_.WriteKey("jsonrpc");
    writer_.WriteString(kVersion);
    writer_.WriteKey("method");
    writer_.WriteString("reportPerformance");
    writer_.WriteKey("id");
    writer_.WriteInt(nextId_++);
    writer_.WriteKey("params");
    return writer_;
}

bool JsonRpcClient::SendReport() {
    writer_.End();
    return link_.Send(std::as_bytes(std::span(writer_.Text())));
}

/// Checks version and number, if they come before the result. The reader then stands at the result.
bool JsonRpcClient::CheckResponse(JsonReader& response, int32_t id) {
    if (!response.BeginObject()) return false;
    while (const auto key = response.NextKey()) {
        if (*key == "result") return true;
        if (*key == "jsonrpc") {
            if (response.ReadString() != kVersion) return false;
        } else if (*key == "id") {
            if (response.PeekType() != JsonReader::Type::Number || response.ReadInt() != id) return false;
        } else if (!response.SkipValue()) {
            return false;
        }
    }
    return false;
}

}  // namespace mmd
