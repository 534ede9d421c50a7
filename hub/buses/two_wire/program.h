// How a sequence is told to a chip on two wires, as words for whichever master of the bus (common/two_wire_word.h). A read
// goes on where the one before it has ended; everything else begins with a start condition, and what comes after data has
// been moved, behind a stop.
#pragma once
#include "hub/buses/sequence.h"

struct HMXRegisterPortConfig;

u32 count_two_wire_words(const HMXRegisterPortConfig& port, HMXSequence sequence);
u32 count_two_wire_bytes(HMXSequence sequence);  // that are read
void encode_two_wire_words(const HMXRegisterPortConfig& port, u32 address, HMXSequence sequence,
                           std::span<u32> program);  // as many as counted
