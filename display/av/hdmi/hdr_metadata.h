// Converts the metadata of HDR pictures, which describe the display that the picture was produced on, to an info frame
// for the connected display.
#pragma once
#include <span>

#include "common/io_status.h"
#include "display/av/link/info_frame.h"
#include "display/av/link/link_record.h"
#include "kit/objects/collections.h"

InfoFrame hdr_metadata_frame(u32 transfer_function, std::span<const std::byte, 24> metadata);

// Creates the info frame from a dictionary of the host: {"Type": "CEA-861:Type1", "Data": 24 bytes}.
IoStatus make_hdr_metadata_frame(const ZLKDictionary& metadata, const VideoLinkData& link, InfoFrame& frame);
