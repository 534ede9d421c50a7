// A display's description in the older form: a block of 128 bytes, and others behind it that say more. What is read there
// becomes elements, numbers and attributes of the sink. A block that makes no sense costs only itself.
#pragma once
#include "display/av/sink/sink.h"

using EdidBlock = std::span<const u8, 128>;
using EdidDescriptor = std::span<const u8, 18>;

// Reads all there is about the display, in either form (display_id/), and takes it down.
IoStatus processEDID(PYXAVSink& sink);

// All blocks, one behind the other; those that cannot be read are there without a meaning.
IoStatus copyEDID(PYXAVSink& sink, Ref<ZLKData>& edid);

void processEDIDBase(PYXAVSink& sink, EdidBlock block);
void processEDIDCEA(PYXAVSink& sink, EdidBlock block);            // of televisions: cea/
void process_timing_extension(PYXAVSink& sink, EdidBlock block);  // of VESA
void process_interface_extension(PYXAVSink& sink, EdidBlock block);

// A timing, or up to 13 bytes of something else.
void processEDIDDetailed(PYXAVSink& sink, EdidDescriptor descriptor, u32 standard_type, bool is_preferred);
void add_established_timings(PYXAVSink& sink, std::span<const u8, 3> bits);
void add_more_established_timings(PYXAVSink& sink, std::span<const u8, 6> bits);
void add_standard_timings(PYXAVSink& sink, std::span<const u8> codes);  // of two bytes
void add_cvt_timings(PYXAVSink& sink, std::span<const u8> codes);       // of three bytes

// A coordinate of a colour, with 16 bits behind the point. A block keeps ten of them: the upper eight in a byte, the lower
// two among others.
constexpr u32 edid_coordinate(u8 upper, u32 lower) { return (u32{upper} << 2 | (lower & 3)) << 6; }

u32 read_gamma(u8 value);  // with 16 bits behind the point; 0: it has none

// What the host can put in place of a display's description, if it has none of its own: a monitor's or a television's.
std::span<const u8, 256> built_in_edid(bool is_monitor);
