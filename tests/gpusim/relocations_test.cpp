#include <gtest/gtest.h>
#include <vector>

#include "simulator/gpu/gpu_stream.h"

namespace sim::relocations_test {
namespace {

/// A NOP packet with an address in dwords 2 and 3, in one of several forms, and its relocation.
struct RelocationCase {
    const char* name;
    std::vector<uint32_t> (*payload)(uint64_t address);
    Relocation (*note)(uint64_t address);  // the allocation is filled in, unless it is 0
    std::vector<FaultKind> faults;
};

constexpr uint32_t kNamed = ~0u;

std::vector<uint32_t> Plain(uint64_t a) { return {0, uint32_t(a), uint32_t(a >> 32), 0}; }
std::vector<uint32_t> Divided(uint64_t a) { return {0, uint32_t(a >> 8), 0x4A000000, 0}; }

const RelocationCase kCases[] = {
    {"plain address",
     Plain,
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a), 65, 2}, {uint32_t(a >> 32), 105, 3}};
     },
     {}},
    {"address that shares its high word with other fields",
     [](uint64_t a) {
         return std::vector<uint32_t>{0, uint32_t(a), uint32_t(a >> 32) | 3u << 29, 0};
     },
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a), 63, 2}, {uint32_t(a >> 32) | 3u << 29, 103, 3}};
     },
     {}},
    {"divided address with a low half only",
     Divided,
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a >> 8), 5, 2}};
     },
     {}},
    {"divided address with both halves",
     Divided,
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a >> 8), 5, 2}, {0x4A000000, 170, 3}};
     },
     {}},
    {"buffer over all memory",
     [](uint64_t) {
         return std::vector<uint32_t>{0, 0, 4 << 16, ~0u};
     },
     [](uint64_t) {
         return Relocation{kNamed, {0, 48, 2}, {4 << 16, 98, 3}};
     },
     {}},
    {"no allocation",
     Plain,
     [](uint64_t) {
         return Relocation{0, {0, 1, 4}};
     },
     {}},
    {"reference behind the packet",
     Plain,
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a >> 8), 52, 7}};
     },
     {}},

    {"value that the dword does not hold",
     Plain,
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a), 65, 1}, {uint32_t(a >> 32), 105, 3}};
     },
     {FaultKind::BadRelocation}},
    {"high half that the dword does not hold",
     Plain,
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a), 65, 2}, {uint32_t(a >> 32), 105, 2}};
     },
     {FaultKind::BadRelocation}},
    {"dword behind the stream",
     Plain,
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a >> 8), 35, 5}};
     },
     {FaultKind::BadRelocation}},
    {"kinds that belong to different fields",
     Plain,
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a), 65, 2}, {uint32_t(a >> 32), 103, 3}};
     },
     {FaultKind::BadRelocation}},
    {"address behind the allocation",
     [](uint64_t a) { return Plain(a + 4096); },
     [](uint64_t a) {
         return Relocation{kNamed, {uint32_t(a + 4096), 65, 2}, {uint32_t(a >> 32), 105, 3}};
     },
     {FaultKind::BadRelocation}},
    {"allocation that does not exist",
     Plain,
     [](uint64_t a) {
         return Relocation{12345, {uint32_t(a), 65, 2}, {uint32_t(a >> 32), 105, 3}};
     },
     {FaultKind::BadRelocation}},
};

TEST(Relocations, MustFitTheStreamAndTheAllocation) {
    for (const RelocationCase& c : kCases) {
        SCOPED_TRACE(c.name);
        GpuStream stream;
        const Allocation surface = stream.Allocate(4096);
        std::vector<uint32_t> words{0xC0031000};
        for (const uint32_t word : c.payload(surface.address)) words.push_back(word);
        Relocation note = c.note(surface.address);
        if (note.allocation == kNamed) note.allocation = surface.id;
        EXPECT_EQ(KindsOf(stream.Run(words, {note})), c.faults);
    }
}

}  // namespace
}  // namespace sim::relocations_test
