// Boot arguments, which the host passes to the display image as text: `-verbose pulvo_kb=0x10 _name=text size=2M`. If a
// name occurs several times, its last value counts, or its first one if the name begins with `_`.
#pragma once
#include "common/types.h"

// Copies the text that contains the arguments. Before this call, there are no arguments.
void load_boot_args(const char* text, std::size_t capacity);

// Looks for the argument `name` and stores its value in the `size` bytes of `out`. Returns whether the argument was
// found. Values are numbers, except:
//   - A flag, whose name includes the dash, has the value 1.
//   - If the name begins with `_`, or if the value is not a number, the value is stored as text.
// No argument is found if the whole text from load_boot_args() is not longer than `size`.
bool parse_boot_arg(const char* name, void* out, int size);

// Copies at most `n` characters up to a space or the end of the text, and appends a zero.
void copy_boot_arg_token(const char* source, char* destination, int n);
void store_boot_arg_value(u64 value, void* out, int size);

// Returns the value of a numeric argument, or `default_value` if there is no such argument.
inline u32 boot_arg(const char* name, u32 default_value) {
  parse_boot_arg(name, &default_value, sizeof default_value);
  return default_value;
}
