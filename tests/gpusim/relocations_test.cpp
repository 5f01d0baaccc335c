#include <gtest/gtest.h>
#include <vector>

#include "simulator/gpu/gpu_stream.h"

namespace sim::relocations_test {
namespace {

/// A packet without effect that contains an address, in one of several forms, and the reference that tells
/// the host where the address is, so that the host can correct it when memory moves. For each half of the
/// address, a reference has the value, the kind of field, and the dword of the packet that holds it.
struct RelocationCase {
    const char* name;
    std::vector<uint32_t> (*payload)(uint64_t address);  // dwords 1 to 4 of the packet
    Relocation (*reference)(uint64_t address);           // `kSurface` is replaced by the surface's allocation
    std::vector<FaultKind> faults;                       // expected reports
};

constexpr uint32_t kSurface = ~0u;

/// Kinds of fields.
constexpr uint32_t kWriteLow = 65, kWriteHigh = 105, kEndOfPipeLow = 63, kEndOfPipeHigh = 103, kImageLow = 5,
                   kImageHigh = 170, kBufferLow = 48, kBufferHigh = 98, kWrittenImage = 1, kCacheSync = 52,
                   kVertexProgram = 35;

/// The address in dwords 2 and 3.
std::vector<uint32_t> Plain(uint64_t a) { return {0, uint32_t(a), uint32_t(a >> 32), 0}; }
/// The address divided by 256, as images have it.
std::vector<uint32_t> Divided(uint64_t a) { return {0, uint32_t(a >> 8), 0x4A000000, 0}; }

const RelocationCase kCases[] = {
    {"plain address",
     Plain,
     [](uint64_t a) {
         return Relocation{kSurface, {uint32_t(a), kWriteLow, 2}, {uint32_t(a >> 32), kWriteHigh, 3}};
     },
     {}},
    {"address whose high half shares its dword with other fields",
     [](uint64_t a) {
         return std::vector<uint32_t>{0, uint32_t(a), uint32_t(a >> 32) | 3u << 29, 0};
     },
     [](uint64_t a) {
         return Relocation{
             kSurface, {uint32_t(a), kEndOfPipeLow, 2}, {uint32_t(a >> 32) | 3u << 29, kEndOfPipeHigh, 3}};
     },
     {}},
    {"divided address with a reference for its low half only",
     Divided,
     [](uint64_t a) {
         return Relocation{kSurface, {uint32_t(a >> 8), kImageLow, 2}};
     },
     {}},
    {"divided address with both halves",
     Divided,
     [](uint64_t a) {
         return Relocation{kSurface, {uint32_t(a >> 8), kImageLow, 2}, {0x4A000000, kImageHigh, 3}};
     },
     {}},
    {"buffer descriptor that covers all memory",
     [](uint64_t) {
         return std::vector<uint32_t>{0, 0, 4 << 16, ~0u};
     },
     [](uint64_t) {
         return Relocation{kSurface, {0, kBufferLow, 2}, {4 << 16, kBufferHigh, 3}};
     },
     {}},
    {"reference without an allocation",
     Plain,
     [](uint64_t) {
         return Relocation{0, {0, kWrittenImage, 4}};
     },
     {}},
    {"reference to a dword after the packet that needs no address",
     Plain,
     [](uint64_t a) {
         return Relocation{kSurface, {uint32_t(a >> 8), kCacheSync, 7}};
     },
     {}},

    {"low half that the dword does not hold",
     Plain,
     [](uint64_t a) {
         return Relocation{kSurface, {uint32_t(a), kWriteLow, 1}, {uint32_t(a >> 32), kWriteHigh, 3}};
     },
     {FaultKind::BadRelocation}},
    {"high half that the dword does not hold",
     Plain,
     [](uint64_t a) {
         return Relocation{kSurface, {uint32_t(a), kWriteLow, 2}, {uint32_t(a >> 32), kWriteHigh, 2}};
     },
     {FaultKind::BadRelocation}},
    {"dword after the end of the commands",
     Plain,
     [](uint64_t a) {
         return Relocation{kSurface, {uint32_t(a >> 8), kVertexProgram, 5}};
     },
     {FaultKind::BadRelocation}},
    {"kinds that belong to different fields",
     Plain,
     [](uint64_t a) {
         return Relocation{kSurface, {uint32_t(a), kWriteLow, 2}, {uint32_t(a >> 32), kEndOfPipeHigh, 3}};
     },
     {FaultKind::BadRelocation}},
    {"address after the end of the allocation",
     [](uint64_t a) { return Plain(a + 4096); },
     [](uint64_t a) {
         return Relocation{kSurface, {uint32_t(a + 4096), kWriteLow, 2}, {uint32_t(a >> 32), kWriteHigh, 3}};
     },
     {FaultKind::BadRelocation}},
    {"allocation that does not exist",
     Plain,
     [](uint64_t a) {
         return Relocation{12345, {uint32_t(a), kWriteLow, 2}, {uint32_t(a >> 32), kWriteHigh, 3}};
     },
     {FaultKind::BadRelocation}},
};

/// A reference must name kinds that belong to one field, the values that the dwords really hold, and the
/// allocation in which the address lies. References that only say that memory is used have no address.
TEST(AddressReferences, AreReportedUnlessTheyMatchCommandsAndAllocation) {
    for (const RelocationCase& c : kCases) {
        SCOPED_TRACE(c.name);
        GpuStream stream;
        const Allocation surface = stream.Allocate(4096);
        std::vector<uint32_t> words{0xC0031000};  // header of a NOP packet with four dwords
        for (const uint32_t word : c.payload(surface.address)) words.push_back(word);
        Relocation reference = c.reference(surface.address);
        if (reference.allocation == kSurface) reference.allocation = surface.id;
        EXPECT_EQ(KindsOf(stream.Run(words, {reference})), c.faults);
    }
}

}  // namespace
}  // namespace sim::relocations_test
