// The information block at a fixed offset in every image. By it, the host's loader identifies the image and finds its
// patch records: settings that the loader writes into the image before it starts it.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] ImageInformation {
  static constexpr u64 offset = 0x1204;  // from the image's start

  char mark[4];             // "uuid"
  u32 version;              // always 4
  u32 kernel_version_text;  // lower 32 bits of the text's address
  u32 client_version_text;  // likewise
  u8 uuid[16];
  u32 patches;  // lower 32 bits of the patch records' link address
  u32 patches_size;
  u64 reserved;
  u64 data_link_address;
  u64 data_load_address;  // 0: the distance between code and data is the same as in the link addresses
  u64 kernel_version_text_64;
  u64 client_version_text_64;
};
static_assert(sizeof(ImageInformation) == 0x50);

// A patch record consists of its tag (u32), the size of its value (u32) and the value. The next one follows directly.
//
// The loader has to set the following records, which contain physical addresses (u64). Without them, some images cannot
// use their mailbox and never send a message. The display image and the always-on image need further records:
//
//   records                      tags                        image
//   display/platform/patches.h   images/dispfw/patches.cpp   display
//   hub/framework/patches.h      images/hubfw/patches.cpp    always-on; it needs 'EC0p' and 'ED0p'
//   kernel/image/patches.h       kernel/image/patches.cpp    all; optional
enum PatchTag : u32 {
  kPatchWrapperAddress = 'WrAd',  // the core's wrapper, which contains the mailbox
  kPatchControlBlockAddress = 'CpAd',
};
