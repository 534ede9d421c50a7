// A display's description in the newer form: sections of blocks, alone or within a block of the older one.
#pragma once
#include "display/av/edid/edid.h"

constexpr IoStatus kEdidInstead{0xFB47'4000};  // what is there has the older form
constexpr IoStatus kInvalidDisplayId{0xFB47'4001};
constexpr IoStatus kShortVendorBlock{0xFB47'4003};

enum class DisplayIdPlace : u8 { beside_edid, own };  // on the bus to the display

IoStatus readDisplayID(PYXAVSink& sink, DisplayIdPlace place);
IoStatus read_display_id_block(PYXAVSink& sink, EdidBlock block);
