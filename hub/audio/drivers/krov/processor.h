// KROV, the audio processor. It reads samples from memory, processes them, and sends them to the amplifier's serial
// port. The host provides its firmware.
#pragma once
#include "hub/audio/drivers/krov/core.h"
#include "hub/audio/drivers/mca/stream.h"

namespace krov {
constexpr u32 kMaxRecordBytes = 9720;  // maximum size of a firmware's register segments (firmware.h)

// Loads the audio processor's firmware, and starts and stops the processor. reset() stops it in any state. If a step of
// reset() fails, the other steps are still executed, and the next reset() repeats the failed one.
class AudioProcessorControl {
 public:
  constexpr explicit AudioProcessorControl(MCAStream& stream) : stream_(stream) {}

  IoStatus configure(Bytes firmware);
  IoStatus enable(bool on);
  IoStatus enableSyncClocks(bool on);  // switches the clocks for the amplifier
  IoStatus reset();

  bool is_on() const { return is_configured_ || is_enabled_ || has_clocks_; }  // whether any part is on
  void setIsDebugEnabled(bool on);  // true: a failure stops the image, for diagnosis

 private:
  class Operation;
  void stop_data_stream(Operation& operation);
  void release(Operation& operation);

  MCAStream& stream_;
  bool is_configured_ = false, is_enabled_ = false, has_clocks_ = false, is_debugged_ = false;
  UseFlag core_, clock_generator_;
};
extern AudioProcessorControl audio_processor_control;

IoStatus start(Bytes firmware);  // starts the whole processor; after a failure, nothing stays on
IoStatus stop();

inline IoStatus read(u64 offset, std::span<std::byte> data) { return core.readRegister(offset, data); }
inline IoStatus write(u64 offset, Bytes data) { return core.writeRegister(offset, data); }
inline void setIsDebugEnabled(bool on) { audio_processor_control.setIsDebugEnabled(on); }
}  // namespace krov
