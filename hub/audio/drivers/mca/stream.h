// A stream through the serial audio ports. Its clocks form layers: each layer counts its users and starts the layer
// below it. The client must call startData() before enableSyncClocks(), because serial units cannot be started while
// frames are generated.
#pragma once
#include "hub/audio/drivers/mca/configuration.h"

class MCAStream {
 public:
  constexpr explicit MCAStream(const mca::Stream& configuration) : configuration_(configuration) {}

  IoStatus enableMCLK(bool on);
  IoStatus enableClockGen(bool on);
  IoStatus enableSyncClocks(bool on);
  IoStatus startData(bool on);

  void setIsDebugEnabled(bool on) { is_debugged_ = on; }  // true: a failure stops the image, for diagnosis

  bool isMCLKEnabled() const { return master_clock_; }
  bool isClockGenEnabled() const { return clock_generator_; }
  bool isSyncClocksEnabled() const { return sync_clocks_; }
  bool isDataStarted() const { return data_; }

 private:
  struct Step {
    const char* text;
    IoStatus (MCAStream::*enable)(bool on);
  };
  IoStatus enable_stream_stage(UserCount& users, bool (*is_valid)(const mca::Stream&),
                               std::span<const Step> steps, bool on);

  IoStatus enable_master_clock(bool on);
  IoStatus enable_master_pins(bool on);
  IoStatus enable_clock_generator(bool on);
  IoStatus enable_pins_without_frames(bool on);
  IoStatus enable_sync_pins(bool on);
  IoStatus enable_frames(bool on);
  IoStatus request_frame_generator(bool on);
  IoStatus await_last_frames(bool on);
  IoStatus enable_units(bool on);
  IoStatus enable_unit(const mca::StreamUnit& unit, bool on);
  IoStatus enable_outputs(bool on);

  mca::SyncGen& frame_generator() const;

  const mca::Stream& configuration_;
  bool is_debugged_ = false;
  UserCount master_clock_, clock_generator_, sync_clocks_, data_, frames_;
};
