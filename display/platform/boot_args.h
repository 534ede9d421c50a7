// Boot arguments, which the host passes to the display image as text: `-verbose pulvo_kb=0x10 _name=text size=2M`.
// Of several values for one name the last one counts.
#pragma once
#include "common/types.h"

// The text is used in place. Until this is called there are no arguments.
void load_boot_args(const char* text, std::size_t capacity);

// Whether `name` is among them; then its value is stored in the `size` bytes of `out`. Flags are looked up with their
// dash and give 1. Names that begin with `_` have a text as their value, and so has whatever is no number.
bool parse_boot_arg(const char* name, void* out, int size);

// Copies up to a blank or the end, at most `n` characters, and terminates the copy.
void copy_boot_arg_token(const char* source, char* destination, int n);
void store_boot_arg_value(u64 value, void* out, int size);

// A number among them, or what holds without it.
inline u32 boot_arg(const char* name, u32 otherwise) {
  parse_boot_arg(name, &otherwise, sizeof otherwise);
  return otherwise;
}
