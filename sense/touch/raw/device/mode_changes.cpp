#include <optional>

#include "sense/touch/contacts/tracks.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/traces.h"
#include "sense/touch/raw/device/blobs.h"
#include "sense/touch/raw/device/capture.h"
#include "sense/touch/raw/device/controller_mode.h"
#include "sense/touch/raw/device/state.h"

namespace {
void trace_mode(TouchMode mode) {
  static u8 block[3];
  if (mode == TouchMode::gestures) block[0] = 1;
  trace(kTouchModeTrace, block);
  static std::optional<ModeRecord> last;  // the last record sent
  if (capture_state < kStreaming || touch_settings.mode == last) return;
  last = touch_settings.mode;
  const StateBlob blob = tulvo_blob_lookup(kTouchModeBlob);
  tulvo_blob_send(kTouchModeBlob, blob.bytes, blob.kind);
}
}  // namespace

// If the device already reports only gestures, the contacts are kept. Otherwise, a finger from before this mode would look
// like a new one, and make a gesture.
void on_mode_changed(const ModeRecord& before) {
  const TouchMode mode = touch_mode_of(touch_settings.mode);
  trace_mode(mode);
  const bool is_new = touch_mode_of(before) == TouchMode::contacts || before.hold != touch_settings.mode.hold;
  if (mode != TouchMode::contacts && is_new) tulvo_tracks_reset(touch_state.contacts());
}
void on_settings_changed() { tulvo_mode_update(); }
