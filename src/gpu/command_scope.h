#pragma once

namespace mmd {

class MmdDeviceBase;
class PacketWriter;
class PerfMonitor;

/// Opens a sequence of commands for the device's graphics engine and ends it with the scope. It doesn't
/// submit: `CommandWriter::SubmitAndTime` sends what several scopes wrote. Scopes don't nest. The device's
/// `PerfMonitor` sees each of them.
class CommandScope {
public:
    explicit CommandScope(MmdDeviceBase& device);
    CommandScope(const CommandScope&) = delete;
    CommandScope& operator=(const CommandScope&) = delete;
    ~CommandScope();

private:
    PerfMonitor& monitor_;
    PacketWriter* const writer_;
};

}  // namespace mmd
