// Records with which the host uploads subpixel corrections and reads which ones exist.
#pragma once
#include "display/burnin/protocol.h"

namespace spuc_protocol {

enum Type : u32 { kData = 34, kStatus = 40 };

// Parameters: the number of the chunk, an unused value, and the size of the whole upload in bytes.
using Chunk = bic_protocol::Chunk;
constexpr u32 kChunkSize = Chunk::kWordCount * sizeof(u32);

struct [[gnu::packed]] Status {
  static constexpr u32 kMaxDatasets = 10;
  struct [[gnu::packed]] Set {
    u8 is_valid;
    u32 version;
    float lowest, highest;  // range of brightness in nits
    u8 is_ready, unused[2];
  };

  u32 version;
  u8 count;
  Set sets[kMaxDatasets];
  float brightness;  // current brightness in nits
  u8 is_enabled, has_current;
  u32 current_version;
  float current_lowest, current_highest;
  u8 current_is_ready;
  u32 reserved;
};
static_assert(sizeof(Status) == 188);

}  // namespace spuc_protocol
