/*
 * Gathers the simulator's programs in two arrays, one for compute programs and one for drawn ones.
 * Each entry points to a span that is only declared here, so code that walks an array goes from
 * pointer to span to program. A new list takes three steps: declare it here, define it beside its
 * programs, and put its address in the array of its type.
 */
#pragma once

#include <span>

#include "programs/kernels/kernel_name.h"
#include "simulator/gpu/shading/program_registry.h"

namespace sim {

// Each file of programs defines its list at its end.
extern const std::span<const ComputeProgram> kBuiltInPrograms;
// A file that defines a list must include this header: without the extern declaration in view, its
// const span would stay internal to that file and the address taken below would find no definition
// when linking.
extern const std::span<const ComputeProgram> kBlitKernels;
extern const std::span<const ComputeProgram> kCompositionKernels;
extern const std::span<const ComputeProgram> kNv12Kernels;
extern const std::span<const ComputeProgram> kSurfaceShaders;
extern const std::span<const ComputeProgram> kScalerPrograms;
extern const std::span<const ComputeProgram> kConversionKernels;
extern const std::span<const ComputeProgram> kScalerKernels;
extern const std::span<const ComputeProgram> kOverlayKernels;
extern const std::span<const ComputeProgram> kStereoKernels;
extern const std::span<const ComputeProgram> kHdrKernels;
extern const std::span<const ComputeProgram> kHdrStepKernels;
extern const std::span<const ComputeProgram> kSceneChangePrograms;
extern const std::span<const ComputeProgram> kMotionKernels;
extern const std::span<const ComputeProgram> kFrameRateKernels;
extern const std::span<const ComputeProgram> kAdjustmentKernels;
extern const std::span<const ComputeProgram> kFieldKernels;
extern const std::span<const ComputeProgram> kFilmKernels;
extern const std::span<const ComputeProgram> kFiveFieldShaders;
extern const std::span<const ComputeProgram> kNoisePrograms;
extern const std::span<const ComputeProgram> kContrastShaders;
extern const std::span<const ComputeProgram> kColorShaders;
extern const std::span<const ComputeProgram> kDetailPrograms;
extern const std::span<const ComputeProgram> kArtefactKernels;
extern const std::span<const ComputeProgram> kBlockSearchShaders;
extern const std::span<const ComputeProgram> kWarpKernels;
// The type decides which array a list belongs to, not the name: kScalerPrograms and kNoisePrograms
// are compute programs, while kPhaseScalerPrograms and kDrawnNoisePrograms are drawn.
extern const std::span<const DrawnProgram> kSurfacePrograms;
extern const std::span<const DrawnProgram> kCompositionPrograms;
extern const std::span<const DrawnProgram> kConversionPrograms;
extern const std::span<const DrawnProgram> kOverlayPrograms;
extern const std::span<const DrawnProgram> kAdjustmentPrograms;
extern const std::span<const DrawnProgram> kChromaTablePrograms;
extern const std::span<const DrawnProgram> kPhaseScalerPrograms;
extern const std::span<const DrawnProgram> kStereoPrograms;
extern const std::span<const DrawnProgram> kDrawnNoisePrograms;
extern const std::span<const DrawnProgram> kFieldPrograms;
extern const std::span<const DrawnProgram> kLumaDraws;
extern const std::span<const DrawnProgram> kDrawnDetailPrograms;
extern const std::span<const DrawnProgram> kArtefactPrograms;
extern const std::span<const DrawnProgram> kWarpPrograms;
extern const std::span<const ComputeProgram> kAdaptationShaders;
extern const std::span<const DrawnProgram> kAdaptationDraws;

// Holds pointers because an address is a constant expression even where the span's value can't be
// seen; copies of the spans would rule out constexpr. A list that is declared but left out still
// compiles, yet its programs can't be reached through this array.
inline constexpr const std::span<const ComputeProgram>* kComputePrograms[] = {
    &kAdaptationShaders,  &kBuiltInPrograms,     &kBlitKernels,      &kCompositionKernels,
    &kNv12Kernels,        &kSurfaceShaders,      &kScalerPrograms,   &kConversionKernels,
    &kScalerKernels,      &kOverlayKernels,      &kStereoKernels,    &kHdrKernels,
    &kHdrStepKernels,     &kSceneChangePrograms, &kMotionKernels,    &kFrameRateKernels,
    &kAdjustmentKernels,  &kFieldKernels,        &kFiveFieldShaders, &kNoisePrograms,
    &kContrastShaders,    &kColorShaders,        &kDetailPrograms,   &kArtefactKernels,
    &kBlockSearchShaders, &kWarpKernels,         &kFilmKernels,
};

// Being inline, the array is one object for all files that include the header. The address of a
// ComputeProgram list doesn't compile here, as the pointer types differ.
inline constexpr const std::span<const DrawnProgram>* kDrawnPrograms[] = {
    &kAdaptationDraws,     &kSurfacePrograms,    &kCompositionPrograms, &kConversionPrograms,
    &kOverlayPrograms,     &kAdjustmentPrograms, &kChromaTablePrograms, &kPhaseScalerPrograms,
    &kStereoPrograms,      &kDrawnNoisePrograms, &kFieldPrograms,       &kLumaDraws,
    &kDrawnDetailPrograms, &kArtefactPrograms,   &kWarpPrograms,
};

}  // namespace sim
