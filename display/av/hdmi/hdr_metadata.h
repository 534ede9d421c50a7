// What a picture with a high dynamic range says of the display that it was made on, and the packet that tells it to this
// display.
#pragma once
#include <span>

#include "common/io_status.h"
#include "display/av/link/info_frame.h"
#include "display/av/link/link_record.h"
#include "kit/objects/collections.h"

InfoFrame hdr_metadata_frame(u32 transfer_function, std::span<const std::byte, 24> metadata);

// The packet for a link, out of the dictionary that hosts bring: {"Type": "CEA-861:Type1", "Data": 24 bytes}.
IoStatus make_hdr_metadata_frame(const ZLKDictionary& metadata, const VideoLinkData& link, InfoFrame& frame);
