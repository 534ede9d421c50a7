// Parsers for the data blocks of the EDID extension for televisions. A block has a type and up to 31 bytes. Each parser
// reads the fields that it knows and that the block contains, and ignores the rest.
#pragma once
#include <span>

#include "display/av/edid/edid.h"

namespace cea {
using Data = std::span<const u8>;  // data of a block, without its first byte

// `data` must have at least three bytes.
inline u32 vendor_id(Data data) { return data[2] << 16 | data[1] << 8 | data[0]; }
constexpr u32 kHdmiVendorId = 0x00'0C03, kHdmiForumVendorId = 0xC4'5DD8, kDolbyVendorId = 0x00'D046;

void parse_audio(PYXAVSink& sink, Data data);
void parse_vendor_block(PYXAVSink& sink, Data data);
void parse_speakers(PYXAVSink& sink, Data data);
void parse_dolby_vision(PYXAVSink& sink, Data data);  // `data` begins after the vendor identifier

// Which timings of earlier blocks also support 4:2:0 colours
struct Ycbcr420Timings {
  bool is_known = false;
  Data map;  // one bit for each timing: whether it also supports 4:2:0; empty: all timings do
};
void parse_extended_block(PYXAVSink& sink, Data data, Ycbcr420Timings& ycbcr420);

// Adds timings by their codes, the most preferred one first. If `only_ycbcr420` is true, they support no other encoding
// than 4:2:0.
void processEDIDCEA3Video(PYXAVSink& sink, Data codes, bool only_ycbcr420,
                          const Ycbcr420Timings& ycbcr420 = {});
void processEDIDCEA3HFVSDB(PYXAVSink& sink, Data data);  // `data` begins with the version
}  // namespace cea
