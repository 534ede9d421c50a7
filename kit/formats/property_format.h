// Objects as the host gets them: a signature, then tagged words, each object's data padded to whole words.
#pragma once
#include "common/fields.h"

constexpr u32 kPropertySignature = 0xD3;

enum PropertyType : u32 {
  kPropertyDictionary = 1,  // so many keys and values follow
  kPropertyArray = 2,
  kPropertySet = 3,
  kPropertyNumber = 4,  // of so many bits, always in 8 bytes
  kPropertySymbol = 8,
  kPropertyString = 9,  // without a terminator
  kPropertyData = 10,
  kPropertyBoolean = 11,
  kPropertyReference = 12,  // to an object that came before
};

union PropertyTag {
  u32 word = 0;
  Field32<0, 23> size;
  Field32<24, 30> type;
  Bit32<31> is_last;  // of its collection
};
