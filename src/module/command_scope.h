#pragma once

namespace mmd {

class MmdDeviceBase;

/// Opens a sequence of commands for the device's graphics engine and ends it with the scope. It doesn't
/// submit: `CommandWriter::SubmitAndTime` sends what several scopes wrote. Scopes don't nest.
class CommandScope {
public:
    explicit CommandScope(MmdDeviceBase& device);
    CommandScope(const CommandScope&) = delete;
    CommandScope& operator=(const CommandScope&) = delete;
    ~CommandScope();

private:
    MmdDeviceBase& device_;
};

}  // namespace mmd
