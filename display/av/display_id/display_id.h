// The description of a display in DisplayID format: sections with blocks, stored separately or in a block of an EDID.
#pragma once
#include "display/av/edid/edid.h"

constexpr IoStatus kEdidInstead{0xFB47'4000};  // an EDID was found at this place
constexpr IoStatus kInvalidDisplayId{0xFB47'4001};
constexpr IoStatus kShortVendorBlock{0xFB47'4003};

enum class DisplayIdPlace : u8 { beside_edid, own };  // address on the bus to the display

IoStatus readDisplayID(PYXAVSink& sink, DisplayIdPlace place);
IoStatus read_display_id_block(PYXAVSink& sink, EdidBlock block);
