// Tells whether a buffer has changed, at the price of a few of its words.
#pragma once
#include "common/types.h"

// Of every `step`th word, `count` of them. The count becomes smaller when there are not so many.
u32 CRC16Light(const u32* words, u64 length, u64& count, u32 step);
