// Reads the EDID of a display: a block of 128 bytes, and extension blocks with more data. The content becomes elements,
// numbers and attributes of the sink. An invalid block is ignored and does not affect the others.
#pragma once
#include "display/av/sink/sink.h"

using EdidBlock = std::span<const u8, 128>;
using EdidDescriptor = std::span<const u8, 18>;

// Reads the whole description of the display, as EDID or DisplayID (display_id/), and stores it in the sink.
IoStatus processEDID(PYXAVSink& sink);

// Reads all blocks. Blocks that can't be read are replaced by empty ones.
IoStatus copyEDID(PYXAVSink& sink, Ref<ZLKData>& edid);

void processEDIDBase(PYXAVSink& sink, EdidBlock block);
void processEDIDCEA(PYXAVSink& sink, EdidBlock block);  // parses an extension block for televisions, see cea/
void process_timing_extension(PYXAVSink& sink, EdidBlock block);  // parses a VESA block with timings
void process_display_interface_extension(PYXAVSink& sink, EdidBlock block);

// Parses a timing, or up to 13 bytes of other data.
void processEDIDDetailed(PYXAVSink& sink, EdidDescriptor descriptor, u32 standard_type, bool is_preferred);
void add_established_timings(PYXAVSink& sink, std::span<const u8, 3> bits);
void add_established_timings_3(PYXAVSink& sink, std::span<const u8, 6> bits);
void add_standard_timings(PYXAVSink& sink, std::span<const u8> codes);  // each code has two bytes
void add_cvt_timings(PYXAVSink& sink, std::span<const u8> codes);       // each code has three bytes

// Returns a colour coordinate with 16 fractional bits. An EDID stores ten bits: the upper eight in one byte, the lower
// two together with those of other coordinates.
constexpr u32 edid_coordinate(u8 upper, u32 lower) { return (u32{upper} << 2 | (lower & 3)) << 6; }

u32 parse_gamma(u8 value);  // 16 fractional bits; 0: not specified

// Returns an EDID that replaces the display's own one in tests, for a monitor or a television.
std::span<const u8, 256> built_in_edid(bool is_monitor);
