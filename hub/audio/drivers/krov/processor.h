// KROV, the audio processor: it takes samples from memory, computes with them and gives them to the amplifier's serial port.
// Its firmware comes from the host.
#pragma once
#include "hub/audio/drivers/krov/core.h"
#include "hub/audio/drivers/mca/stream.h"

namespace krov {
constexpr u32 kMostRecords = 9720;  // bytes of register records in a firmware

// The way from the firmware to a running processor. Back goes a reset, from wherever it is: what does not go off keeps
// nothing else on, and is left to the next reset.
class AudioControl {
 public:
  constexpr explicit AudioControl(MCAStream& stream) : stream_(stream) {}

  IoStatus configure(Bytes firmware);
  IoStatus enable(bool on);
  IoStatus enableSyncClocks(bool on);  // to the amplifier
  IoStatus reset();

  bool is_on() const { return is_configured_ || is_enabled_ || has_clocks_; }  // any of it
  void setIsDebugEnabled(bool on);  // then whatever fails stops the image, to see why

 private:
  class Operation;
  void stop_data(Operation& operation);
  void release(Operation& operation);

  MCAStream& stream_;
  bool is_configured_ = false, is_enabled_ = false, has_clocks_ = false, is_debugged_ = false;
  Use core_, clock_generator_;
};
extern AudioControl audio_control;

IoStatus start(Bytes firmware);  // all of it, or nothing
IoStatus stop();

inline IoStatus read(u64 offset, std::span<std::byte> data) { return core.readRegister(offset, data); }
inline IoStatus write(u64 offset, Bytes data) { return core.writeRegister(offset, data); }
inline void setIsDebugEnabled(bool on) { audio_control.setIsDebugEnabled(on); }
}  // namespace krov
