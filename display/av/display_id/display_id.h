// The description of a display in DisplayID format: sections with blocks, stored separately or in a block of an EDID.
#pragma once
#include "display/av/edid/edid.h"

constexpr IoStatus kFoundEdid{0xFB47'4000};  // the address contains an EDID instead of a DisplayID
constexpr IoStatus kInvalidDisplayId{0xFB47'4001};
constexpr IoStatus kVendorBlockTooShort{0xFB47'4003};

// The DisplayID is read from the EDID's I2C address or from its own one.
enum class DisplayIdLocation : u8 { edid_address, own_address };

IoStatus readDisplayID(PYXAVSink& sink, DisplayIdLocation location);
IoStatus read_display_id_block(PYXAVSink& sink, EdidBlock block);
