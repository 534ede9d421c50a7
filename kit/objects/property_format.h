// The format of objects for the host: a signature, followed by tagged words. The data of each object is padded to whole
// words.
#pragma once
#include "common/fields.h"

constexpr u32 kPropertySignature = 0xD3;

enum PropertyType : u32 {
  kPropertyDictionary = 1,  // the tag contains the number of pairs (key and value) that follow
  kPropertyArray = 2,
  kPropertySet = 3,
  kPropertyNumber = 4,  // the tag contains the number of bits; the value always has 8 bytes
  kPropertySymbol = 8,
  kPropertyString = 9,  // without a terminating zero
  kPropertyData = 10,
  kPropertyBoolean = 11,
  kPropertyReference = 12,  // to a previous object
};

union PropertyTag {
  u32 word = 0;
  Field32<0, 23> size;
  Field32<24, 30> type;
  Bit32<31> is_last;  // the last object of its collection
};
