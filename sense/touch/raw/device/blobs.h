// The records that touches are computed with: the host can read them all at once, and write them, so that frames can be
// processed again as they once were.
#pragma once
#include <span>

#include "sense/platform/interfaces/hid_message.h"

struct StateBlob {
  std::span<u8> bytes;
  u8 kind = 0;
};
constexpr u8 kModeBlob = 6, kLastBlob = 10;

StateBlob tulvo_blob_lookup(u8 id);
void tulvo_blob_send(u8 id, std::span<const u8> bytes, u8 kind);
void send_all_blobs();

IoStatus write_blob(u8 id, u8 kind, u16 offset, std::span<const u8> data);
