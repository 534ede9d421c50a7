// The information block at a fixed offset in every image, by which the host's loader identifies the image.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] ImageInformation {
  static constexpr u64 offset = 0x1204;  // from the image's start

  char mark[4];             // "uuid"
  u32 version;              // always 4
  u32 kernel_version_text;  // lower 32 bits of the text's address
  u32 client_version_text;  // likewise
  u8 uuid[16];
  u32 patches;  // lower 32 bits of the patch records' address
  u32 patches_size;
  u64 reserved;
  u64 data_link_address;
  u64 data_load_address;  // 0: the distance between code and data is the same as in the link addresses
  u64 kernel_version_text_64;
  u64 client_version_text_64;
};
static_assert(sizeof(ImageInformation) == 0x50);
