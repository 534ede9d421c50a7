// Named bit fields of a register or a protocol word. A word is a union whose members all refer to the same bits:
//
//   union OutboxControl {
//     static constexpr u32 offset = 0x10C;
//     u32 word = 0;
//     Bit32<0> enabled;
//     Field32<18, 19> errors;
//   };
//
// Words can be copied. To copy a single field, use its value: `a.errors = +b.errors`.
#pragma once
#include "common/types.h"

template <typename Word, unsigned first, unsigned last = first>
class Field {
  static_assert(first <= last && last < 8 * sizeof(Word));

 public:
  constexpr operator Word() const { return word_ >> first & mask; }
  constexpr Field& operator=(Word value) {
    word_ = (word_ & ~(mask << first)) | (value & mask) << first;
    return *this;
  }
  Field() = default;
  Field(const Field&) = default;
  Field& operator=(const Field&) = delete;  // would copy the whole word

  static constexpr Word mask = static_cast<Word>(~Word{0}) >> (8 * sizeof(Word) - 1 - (last - first));
  static constexpr Word in_place = mask << first;

 private:
  Word word_;
};

template <unsigned first, unsigned last>
using Field32 = Field<u32, first, last>;
template <unsigned first, unsigned last>
using Field64 = Field<u64, first, last>;
template <unsigned bit>
using Bit32 = Field<u32, bit>;
template <unsigned bit>
using Bit64 = Field<u64, bit>;

// A register without fields.
template <u64 at, typename Word = u32>
struct WordRegister {
  static constexpr u64 offset = at;
  Word word = 0;
};
