#pragma once

namespace mmd {

class MmdDeviceBase;
class PacketWriter;

/// Opens a sequence of commands for the device's graphics engine and ends it with the scope. It doesn't
/// submit: `CommandWriter::SubmitAndTime` sends what several scopes wrote. Scopes don't nest.
class CommandScope {
public:
    explicit CommandScope(MmdDeviceBase& device);
    CommandScope(const CommandScope&) = delete;
    CommandScope& operator=(const CommandScope&) = delete;
    ~CommandScope();

private:
    PacketWriter* const writer_;
};

}  // namespace mmd
