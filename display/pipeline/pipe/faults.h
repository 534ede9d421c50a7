// Handles errors that the pipe reports: frames that are too late for the panel, and data that could not be read,
// written or decompressed. By default, such an error stops the image; boot arguments can select another reaction.
#pragma once
#include <array>

#include "display/blocks/layer/layer_pipe.h"

namespace GXV {

class PipeFaults {
 public:
  using Planes = UPBlock_GenPipe_v2 (&)[LayerCrossbar::kPlaneCount];

  static constexpr u32 kUnderrun = 1 << 3, kOverflow = 1 << 11, kReadError = 1 << 30, kWriteError = 1u << 31;

  PipeFaults(PipeServices& pipe, Planes planes) : pipe_(pipe), planes_(planes) {}

  void did_boot();
  void handle(u32 interrupts);
  void check_gp_decompression();
  // Returns whether the image stops if the pipe can't decompress data. The display's controller is configured
  // accordingly.
  bool stops_at_decompression_failures() const { return decompression_action_ == kStop; }

 private:
  enum Action : u32 { kIgnore = 0, kLog = 1, kStop = 2 };

  void report_underrun(u32 interrupts);

  PipeServices& pipe_;
  Planes planes_;
  u32 action_ = kStop, decompression_action_ = kIgnore;
};

}  // namespace GXV
