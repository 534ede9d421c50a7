#include "display/burnin/transfers/sequence.h"

#include "display/library/log.h"

BicTransferSequence::Answer BicTransferSequence::validate_xfer(const Request& request) {
  if (!request.id && !request.is_possible) return {GXV_BUSY};
  if (request.chunk == 0 && request.id == 0) {
    if (is_active()) {
      log_error("GXV BICS %s: transfer already in progress\n", __func__);
      return {GXV_TOO_LATE};
    }
    if (u64{request.total} * 4 > request.max_bytes || !request.scale.is_supported()) return {GXV_INVALID};
    kind = request.kind;
    id = id >> 16 ? 1 : id + 1;
    scale = request.scale;
    total = request.total;
    next_chunk = 1;
    return {GXV_OK};
  }
  const bool fits = request.kind == kind && request.scale == scale && request.chunk == next_chunk &&
                    (!request.id || request.id == id) && (!request.total || request.total == total) &&
                    (request.chunk == 0 || u64{request.chunk} * 1000 < total);
  if (!fits) {
    log_error("GXV BICS %s: input params inconsistent.\n", __func__);
    return {GXV_INVALID};
  }
  if (!request.is_possible) return {GXV_OK, true};
  ++next_chunk;
  return {GXV_OK};
}
