#include "sense/touch/raw/device/blobs.h"

#include <algorithm>
#include <cstring>

#include "sense/touch/device/kind.h"
#include "sense/touch/device/traces.h"
#include "sense/touch/raw/device/state.h"

namespace {
template <typename T>
std::span<u8> bytes_of(T& record, std::size_t size = sizeof(T)) {
  return {reinterpret_cast<u8*>(&record), size};
}
}  // namespace

StateBlob tulvo_blob_lookup(u8 id) {
  GlassImages& images = touch_state.images;
  switch (id) {
    case kParametersBlob: return {bytes_of(touch_state.parameters, kParametersSize), 2};
    case kBaselineBlob: return {bytes_of(images.resting.record), 2};
    case kDriftBlob: return {bytes_of(images.drift.record), 3};
    case kContactsBlob: return {bytes_of(touch_state.memory.record), 18};
    case kTouchModeBlob: return {bytes_of(touch_settings.mode), 1};
    case kModelBlob: return {bytes_of(images.model.state), 1};
    case kPressGainBlob: return {bytes_of(images.model.press), 3};
    case kResidualsBlob: return {bytes_of(images.model.residuals), 1};
    case kModelOutputBlob: return {bytes_of(images.model.output), 1};
    default: return {};
  }
}

void tulvo_blob_send(u8 id, std::span<const u8> bytes, u8 kind) {
  constexpr u16 kPiece = 505;
  for (u16 offset = 0; offset < bytes.size(); offset += kPiece) {
    u8 piece[sizeof offset + kPiece];
    const auto part = bytes.subspan(offset, std::min<std::size_t>(kPiece, bytes.size() - offset));
    std::memcpy(piece, &offset, sizeof offset);
    std::ranges::copy(part, piece + sizeof offset);
    tulvo_report_blob_chunk(id, kind, std::span(piece).first(sizeof offset + part.size()));
  }
}

void send_all_blobs() {
  for (const BlobId id : {kContactsBlob, kBaselineBlob, kDriftBlob, kTouchModeBlob, kParametersBlob,
                          kModelBlob, kPressGainBlob, kResidualsBlob, kModelOutputBlob}) {
    const StateBlob blob = tulvo_blob_lookup(id);
    tulvo_blob_send(id, blob.bytes, blob.kind);
  }
}

IoStatus write_blob(u8 id, u8 kind, u16 offset, std::span<const u8> data) {
  const StateBlob blob = tulvo_blob_lookup(id);
  if (!blob.kind || kind != blob.kind || offset + data.size() > blob.bytes.size()) return IoStatus::error;
  const LockGuard guard(touch_state_lock);
  std::ranges::copy(data, blob.bytes.begin() + offset);
  repair_touch_record(touch_state.memory.record);
  return IoStatus::ok;
}
