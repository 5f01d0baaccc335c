/*
 * Joins the kernel tables of the separate headers into one list of spans, which refer to the
 * tables without copying them, and searches it by name. A table that isn't in the list can't be
 * found through it.
 */
#pragma once

#include <algorithm>
#include <span>

#include "programs/kernels/adjustments.h"
#include "programs/kernels/blits.h"
#include "programs/kernels/colors.h"
#include "programs/kernels/compositions.h"
#include "programs/kernels/contrast.h"
#include "programs/kernels/conversions.h"
#include "programs/kernels/copies.h"
#include "programs/kernels/detail.h"
#include "programs/kernels/fields.h"
#include "programs/kernels/frame_rates.h"
#include "programs/kernels/hdr.h"
#include "programs/kernels/kernel_ids.h"
#include "programs/kernels/motion.h"
#include "programs/kernels/noise.h"
#include "programs/kernels/nv12_compositions.h"
#include "programs/kernels/overlays.h"
#include "programs/kernels/scalers.h"
#include "programs/kernels/warps.h"

namespace programs {

/// All declared kernels. One that is only in kernel_list.inc has no code.
inline constexpr std::span<const Kernel> kAllKernels[] = {
    kColorKernels,      kContrastKernels,   kBuiltInKernels, kBlitKernels,    kCompositionKernels,
    kNv12Kernels,       kConversionKernels, kScalerKernels,  kOverlayKernels, kHdrKernels,
    kAdjustmentKernels, kFieldKernels,      kNoiseKernels,   kMotionKernels,  kFrameRateKernels,
    kDetailKernels,     kWarpKernels,
};

/// The declaration of a kernel; null if it has none.
constexpr const Kernel* FindKernel(Kernel::Name name) {
    // Tables are searched in the order of the list, so the first match wins if a name is declared
    // twice. `Gamma` already ends the search in `kColorKernels`.
    for (const auto& kernels : kAllKernels) {
        const auto kernel = std::ranges::find(kernels, name, &Kernel::name);
        // The pointer leads into the table itself, not to a copy, so it stays valid after the
        // return.
        if (kernel != kernels.end()) return &*kernel;
    }
    return nullptr;
}

}  // namespace programs
