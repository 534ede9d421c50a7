// The words by which two processors set up the memory that they share for an endpoint, and notify each other of new
// records. The owner lays out the rings (iop_ringbuffer.h), the other side is the client. It depends on the link which
// side provides the memory and which side speaks first. conversation.h describes the order of the words.
#pragma once
#include "common/fields.h"

enum LinkCommand : u32 {
  kLinkReady = 0x80,  // the first word, usually of the owner
  kLinkGo = 0xA0,     // the answer; some clients do not wait for kLinkReady

  kLinkRequestMemory = 0x89,        // LinkWord::ring_size contains the size that the owner needs
  kLinkClientMemoryAddress = 0xA1,  // the address of the memory that the owner has requested
  kLinkMemorySize = 0x8D,           // size of memory that the owner provides
  kLinkMemoryAddress = 0x8E,

  kLinkRingToOwner = 0x8A,    // a ring from the client to the owner
  kLinkRingFromOwner = 0x8B,  // a ring from the owner to the client
  kLinkHistoryRing = 0x8C,    // a ring for records that the owner writes while the client sleeps
  kLinkSetupComplete = 0x88,  // the setup is complete
  kLinkClientReady = 0xA5,    // the client uses the rings

  kLinkNotifyClient = 0x85,  // value: a LinkNotificationReason, or the reason to wake the client
  kLinkNotifyOwner = 0xA2,   // value: a LinkNotificationReason

  kLinkStart = 0xA3,  // requests the flow of packets; kLinkStarted grants it
  kLinkStarted = 0x86,
  kLinkStop = 0xA4,
  kLinkStopped = 0x87,
  kLinkQuiesce = 0xC2,
  kLinkQuiesced = 0xC3,
  kLinkShutDown = 0xC0,  // requests the release of the memory; after the answer, a new connection can begin
  kLinkShutDownDone = 0xC1,

  kLinkRingFull = 0xA8,        // a record did not fit
  kLinkSpaceAvailable = 0xA7,  // the answer to kLinkRingFull, with the same value of LinkWord::waits

  // The indices of a ring, for links that send them in messages instead of storing them in memory.
  kLinkReadIndexChanged = 0xA5,
  kLinkWriteIndexChanged = 0xA6,
};

// kLinkNewRecords is usually sent only for the first record in an empty ring, and possibly before kLinkStarted. So the
// reader has to read until the ring is empty, also when the link starts.
enum LinkNotificationReason : u32 { kLinkNewRecords = 0, kLinkRingNearlyFull = 2 };

union LinkWord {
  static constexpr u64 kBytesPerSizeUnit = 64;  // unit of sizes and offsets, in bytes
  static constexpr u64 kTag = 0xCAFE;

  u64 word = 0;
  Field64<48, 55> command;
  Field64<0, 47> value;

  // Position and size of a ring.
  Field64<0, 15> tag;
  Field64<16, 31> ring_size;
  Field64<32, 47> ring_offset;

  // Length of the record that did not fit into the ring, for kLinkRingFull.
  Field64<0, 31> length;
  Bit64<32> waits;  // a thread sleeps until there is space
};

constexpr LinkWord link_word(LinkCommand command, u64 value = 0) {
  return {.word = (value & decltype(LinkWord::value)::mask) | u64{command} << 48};
}
constexpr LinkWord make_link_ring_word(LinkCommand command, u64 size, u64 offset = 0) {
  return link_word(command, LinkWord::kTag | size / LinkWord::kBytesPerSizeUnit << 16 |
                                offset / LinkWord::kBytesPerSizeUnit << 32);
}

const char* link_command_name(u64 command);  // returns the command's name for logs
