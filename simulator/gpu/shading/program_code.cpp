/*
 * Walks through the words of a program and collects what they declare in a `ProgramCode`, until
 * the end word. The code is only accepted if a program word came before that. In the switch,
 * `continue` goes on to the next word, while `break` leads to the fault below it.
 */
#include "simulator/gpu/shading/program_code.h"

#include <cstring>

namespace sim {

std::optional<ProgramCode> ReadProgramCode(const Work& work, uint64_t address) {
    using programs::Code;
    const auto bytes = work.ResolveRest(address);
    if (bytes.empty()) return std::nullopt;
    ProgramCode code;
    bool isNamed = false;
    const auto word = [&](size_t index) {
        uint32_t value;
        std::memcpy(&value, &bytes[4 * index], 4);
        return value;
    };
    const size_t count = bytes.size() / 4;
    for (size_t i = 0; i < count; ++i) {
        const uint32_t operands = programs::OperandsOf(word(i));
        switch (programs::CodeOf(word(i))) {
            case Code::Program:
                // The number is in the word after this one, which may be missing. Then `i` equals
                // `count`, which the report has to check before it reads the word.
                if (++i == count || operands > uint32_t(programs::Stage::Compute)) break;
                code.stage = programs::Stage(operands);
                code.number = word(i);
                isNamed = true;
                continue;
            case Code::UserData:
                code.userData.push_back(programs::UserDataRange::FromWord(word(i)));
                continue;
            case Code::SharedMemory: code.sharedBytes = operands; continue;
            case Code::CallFetch: code.fetchRegister = operands; continue;
            case Code::Export:
                // Bits 8 to 10 are the target and the lowest four its format: 0x104 puts a 4 into
                // the second group of four bits, thus 0x40.
                code.exportForms |= (operands & 15) << 4 * (operands >> 8 & 7);
                ++i;  // the zero behind it
                continue;
            case Code::Nop:
            case Code::Sample:
            case Code::Pack: continue;
            case Code::End:
                if (isNamed) return code;
                break;
        }
        work.Report(FaultKind::UnknownProgram, address, "word ", i, " is ", Hex(i < count ? word(i) : 0));
        return std::nullopt;
    }
    work.Report(FaultKind::UnknownProgram, address, "code without an end");
    return std::nullopt;
}

}  // namespace sim
