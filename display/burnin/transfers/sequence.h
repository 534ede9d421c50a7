// Tracks which chunk of which transfer the host may request next. Only one transfer can be active.
#pragma once
#include "display/burnin/processor/resampler.h"
#include "display/protocol/status.h"

enum class BicTransferKind : u32 { none, read, upload, history_export, history_import, bim, tbim, migration };

class BicTransferSequence {
 public:
  struct Request {
    BicTransferKind kind;
    u32 chunk;
    BicSubsampling scale{};
    // Identifier of the transfer. A request for chunk 0 with the identifier 0 starts a transfer. In other requests, 0
    // stands for the current transfer.
    u32 id = 0;
    u32 total = 0;        // number of words, if the host specifies it
    u32 max_bytes = ~0u;  // maximum size of the transfer, in bytes
    bool is_possible;     // whether the burn-in block can start a transfer now
  };
  struct Answer {
    GXVStatus status;
    bool retry = false;
  };

  Answer validate_xfer(const Request& request);
  bool is_active() const { return kind != BicTransferKind::none; }
  void end() { kind = BicTransferKind::none; }
  // Expects the host to request this chunk again, because the answer was not ready.
  void repeat(u32 chunk) { next_chunk = chunk; }
  bool is_last(u32 chunk) const { return (u64{chunk} + 1) * 1000 >= total; }

  BicTransferKind kind = BicTransferKind::none;
  u32 id = 0, next_chunk = 0, total = 0;
  BicSubsampling scale;
};
