// The block at a fixed place in every image by which the host's loader knows it.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] ImageInformation {
  static constexpr u64 offset = 0x1204;  // from the image's start

  char mark[4];  // "uuid"
  u32 version;   // 4
  u32 kernel_version_text;  // the lower halves of addresses
  u32 client_version_text;
  u8 uuid[16];
  u32 patches;  // address, again its lower half, and size of the patch records
  u32 patches_size;
  u64 reserved;
  u64 data_link_address;
  u64 data_load_address;  // 0: the data segment lies where it was linked to, from the image's start
  u64 kernel_version_text_64;
  u64 client_version_text_64;
};
static_assert(sizeof(ImageInformation) == 0x50);
