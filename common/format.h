// Formats text like vsnprintf, but for threads with small stacks: without heap memory and without large local
// variables.
//
// Supports the conversions d i u x X o c s p f e %, the flags - 0 # + space, width, precision, *, and the sizes hh h l
// ll z. Doubles are exact up to 2^64; larger ones, and tiny ones with %e, are exact to 16 digits.
#pragma once
#include <cstdarg>
#include <cstddef>

// Returns the length of the complete text. `out` receives as much of it as fits, with a terminator unless `size` is 0.
int format(char* out, std::size_t size, const char* text, std::va_list arguments);
