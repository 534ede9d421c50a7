// The data blocks of a television's extension: a kind, and up to 31 bytes. Each parser takes what the block has and knows,
// and leaves the rest.
#pragma once
#include <span>

#include "display/av/edid/edid.h"

namespace cea {
using Data = std::span<const u8>;  // of a block, without its first byte

inline u32 vendor_of(Data data) {
  return data[2] << 16 | data[1] << 8 | data[0];
}  // if there are three bytes
constexpr u32 kHdmi = 0x00'0C03, kHdmiForum = 0xC4'5DD8, kDolby = 0x00'D046;

void read_audio(PYXAVSink& sink, Data data);
void read_vendor_block(PYXAVSink& sink, Data data);
void read_speakers(PYXAVSink& sink, Data data);
void read_dolby_vision(PYXAVSink& sink, Data data);  // what follows the vendor

// What a later block says about the timings of earlier ones.
struct HalvedColours {
  bool is_known = false;
  Data map;  // a bit for each timing; empty: all of them can have half the colours, too
};
void read_extended_block(PYXAVSink& sink, Data data, HalvedColours& halved);

// Timings by their codes, the most preferred first. Those of the kind `only_halved` have no other colours.
void processEDIDCEA3Video(PYXAVSink& sink, Data codes, bool only_halved, const HalvedColours& halved = {});
void processEDIDCEA3HFVSDB(PYXAVSink& sink, Data data);  // from the version on
}  // namespace cea
