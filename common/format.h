// Formatted text as vsnprintf makes it, for threads with small stacks: no heap, no large locals.
//
// Conversions d i u x X o c s p f e %, with flags - 0 # + space, width, precision, * and h hh l ll z.
// Doubles print their exact value up to 2^64; of larger ones, and of tiny ones with %e, 16 digits are exact.
#pragma once
#include <cstdarg>
#include <cstddef>

// The length of the whole text, of which `out` gets what fits, always with a terminator unless `size` is 0.
int format(char* out, std::size_t size, const char* text, std::va_list arguments);
