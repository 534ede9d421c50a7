// Format of images for processors that the hub starts. A plain image is copied as a whole; an image that ends with a
// trailer has segments. Tags are numbers whose bytes in memory are the characters in order.
#pragma once
#include "common/types.h"

consteval u32 firmware_tag(const char (&text)[5]) {
  u32 tag = 0;
  for (int i = 3; i >= 0; --i) tag = tag << 8 | static_cast<u8>(text[i]);
  return tag;
}

struct FirmwareTrailer {
  static constexpr u32 kTag = firmware_tag("fwsg"), kVersion = 1;

  u32 tag, version;
  u32 table, segments;  // offset of the FirmwareTableEntry records, and their number
  u8 unused[16];
};
static_assert(sizeof(FirmwareTrailer) == 32);

struct FirmwareTableEntry {
  u64 address;  // as the device sees it
  u32 offset, file_size;
  u32 memory_size;  // 0: the same size as in the file
  u32 flags;
  u64 attribute;
};
static_assert(sizeof(FirmwareTableEntry) == 32);

// Identification, at one of kPossibleOffsets in the first segment. Offsets are relative to the start of that segment.
struct FirmwareIdentity {
  static constexpr u32 kTag = firmware_tag("uuid"), kVersion = 4;
  static constexpr u32 kPossibleOffsets[] = {0x20, 0xC0, 0x204, 0xC00, 0x1020, 0x1204, 0x4020, 0x4204};

  u32 tag, version;
  u32 name, second_firmware_name;  // offsets of the names; 0: no name
  u8 uuid[16];
  u32 records, records_size;
  u8 unused[16];
  u64 identifier;  // number that the hub assigns to the firmware when it loads it
};
static_assert(sizeof(FirmwareIdentity) == 64);

struct FirmwareRecord {  // header of a record, which is followed by its data
  static constexpr u32 kLoaderTag = firmware_tag("LRSD");

  u32 tag, size;
};
