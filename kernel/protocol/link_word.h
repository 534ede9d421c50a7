// Words by which two processors set up the memory that they share for an endpoint. Its owner announces the memory and
// the rings that he has laid out in it.
#pragma once
#include "common/fields.h"

enum LinkCommand : u32 {
  // From the owner.
  kLinkSetUp = 0x88,
  kLinkOwnerReads = 0x8A,   // a ring, see link_ring.h
  kLinkOwnerWrites = 0x8B,  // another one
  kLinkMemorySize = 0x8D,
  kLinkMemoryAddress = 0x8E,
  // From the other side.
  kLinkGo = 0xA0,
  kLinkClientReady = 0xA5,
};

union LinkWord {
  static constexpr u64 kUnit = 64;  // bytes, in which sizes and offsets are told

  u64 word = 0;
  Field64<48, 55> command;
  Field64<0, 47> value;  // the memory's size or address

  // A ring's place in the memory.
  Field64<16, 31> ring_size;
  Field64<32, 47> ring_offset;
};
