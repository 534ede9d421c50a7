// Encodes a sequence as I2C transfer words (common/two_wire_word.h). Consecutive reads are one transfer, and so are an
// address and the writes after it. A read after an address or a write begins with a repeated start condition. Before
// any other transfer, the previous one ends with a stop condition.
#pragma once
#include "hub/buses/sequence.h"

struct HMXRegisterPortConfig;

u32 count_two_wire_words(const HMXRegisterPortConfig& port, HMXSequence sequence);
u32 count_two_wire_bytes(HMXSequence sequence);  // number of bytes that the sequence reads
// `program` must have the size returned by count_two_wire_words().
void encode_two_wire_words(const HMXRegisterPortConfig& port, u32 address, HMXSequence sequence,
                           std::span<u32> program);
