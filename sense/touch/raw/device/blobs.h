// The records that contacts are calculated with. The host can read and write all of them, so that it can repeat the
// processing of recorded frames.
#pragma once
#include <span>

#include "sense/platform/interfaces/hid_message.h"

struct StateBlob {
  std::span<u8> bytes;
  u8 kind = 0;
};
enum BlobId : u8 {
  kParametersBlob = 2,
  kBaselineBlob = 3,
  kDriftBlob = 4,
  kContactsBlob = 5,
  kTouchModeBlob = 6,
  kModelBlob = 7,
  kPressGainBlob = 8,
  kResidualsBlob = 9,
  kModelOutputBlob = 10,
  kLastBlob = kModelOutputBlob
};

StateBlob tulvo_blob_lookup(u8 id);
void tulvo_blob_send(u8 id, std::span<const u8> bytes, u8 kind);
void send_all_blobs();

IoStatus write_blob(u8 id, u8 kind, u16 offset, std::span<const u8> data);
