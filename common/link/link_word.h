// Words by which two processors set up the memory that they share for an endpoint, and tell each other of what they put
// there. The owner is who lays out the rings (iop_ringbuffer.h), the client is the other one; whose memory it is, and who
// speaks first, differs. conversation.h has the order of the words.
#pragma once
#include "common/fields.h"

enum LinkCommand : u32 {
  kLinkReady = 0x80,  // the greeting
  kLinkGo = 0xA0,     // its answer; some say it without having been greeted

  kLinkWantsMemory = 0x89,  // ring_size: how much
  kLinkMemory = 0xA1,       // the address of what was asked for
  kLinkMemorySize = 0x8D,   // memory that the owner has himself
  kLinkMemoryAddress = 0x8E,

  kLinkOwnerReads = 0x8A,   // a ring
  kLinkOwnerWrites = 0x8B,  // another one
  kLinkOwnerKeeps = 0x8C,   // a third one, for what is written while the client sleeps
  kLinkSetUp = 0x88,        // that was all
  kLinkClientReady = 0xA5,  // the rings are in use

  kLinkOwnerHasWritten = 0x85,   // value: a LinkReason
  kLinkClientHasWritten = 0xA2,  // the same

  kLinkStart = 0xA3,  // may packets flow?
  kLinkStarted = 0x86,
  kLinkStop = 0xA4,
  kLinkStopped = 0x87,
  kLinkQuiesce = 0xC2,
  kLinkQuiesced = 0xC3,
  kLinkShutDown = 0xC0,  // the memory is given up, and the next word is a greeting
  kLinkIsShutDown = 0xC1,

  kLinkIsFull = 0xA8,   // a record found no room
  kLinkHasRoom = 0xA7,  // the answer, with the same `waits`

  // The indices of rings that don't keep them in their memory.
  kLinkReadIndex = 0xA5,
  kLinkWriteIndex = 0xA6,
};

enum LinkReason : u32 { kNewRecords = 0, kRingFillsUp = 2 };

union LinkWord {
  static constexpr u64 kUnit = 64;  // bytes, in which sizes and offsets are told
  static constexpr u64 kTag = 0xCAFE;

  u64 word = 0;
  Field64<48, 55> command;
  Field64<0, 47> value;

  // Where in the memory a ring lies.
  Field64<0, 15> tag;
  Field64<16, 31> ring_size;
  Field64<32, 47> ring_offset;

  // Of a record that found no room.
  Field64<0, 31> length;
  Bit64<32> waits;  // somebody sleeps until there is room
};

constexpr LinkWord link_word(LinkCommand command, u64 value = 0) {
  return {.word = (value & decltype(LinkWord::value)::mask) | u64{command} << 48};
}
constexpr LinkWord link_place(LinkCommand command, u64 size, u64 offset = 0) {
  return link_word(command, LinkWord::kTag | size / LinkWord::kUnit << 16 | offset / LinkWord::kUnit << 32);
}

const char* link_command_name(u64 command);  // as it stands in logs
