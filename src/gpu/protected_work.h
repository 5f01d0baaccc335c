#pragma once

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/gpu_job_context.h"

namespace mmd {

/// While it lives, the host lets graphics read protected surfaces, and write to nothing else.
class ProtectedWork {
public:
    ProtectedWork(GpuDevice& device, bool isProtected)
        : writer_(*device.MainWriter()), before_(writer_.Context().WorksOnProtected()) {
        Change(isProtected);
    }
    ProtectedWork(const ProtectedWork&) = delete;
    ProtectedWork& operator=(const ProtectedWork&) = delete;
    ~ProtectedWork() { Change(before_); }

private:
    void Change(bool isProtected) {
        GpuJobContext& context = writer_.Context();
        if (context.WorksOnProtected() == isProtected) return;
        writer_.SubmitAndTime();
        context.SetWorksOnProtected(isProtected);
    }

    PacketWriter& writer_;
    const bool before_;
};

}  // namespace mmd
