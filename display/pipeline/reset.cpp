// Gets the hardware out of a state that only a reset ends.
#include "display/library/log.h"
#include "display/pipeline/pipe.h"
#include "kernel/threads/wait.h"

namespace GXV {
namespace {
union Reset {
  static constexpr u32 offset = 0x4'0000;
  u32 word = 0;
  Bit32<0> resets;
};
union EngineStatus {
  static constexpr u32 offset = 0x4'000C;
  u32 word = 0;
  Bit32<31> is_busy;
};
union PanelSignalStatus {
  static constexpr u32 offset = 0x4'8830;
  u32 word = 0;
  Field32<29, 31> busy;
};
union ResetStatus {
  static constexpr u32 offset = 0x4'5C08;
  u32 word = 0;
  Bit32<0> is_done;
};
union FrameHold {
  static constexpr u32 offset = 0x4'6158;
  u32 word = 0;
  Bit32<0> holds;
};
}  // namespace

void UPPipe::reset_hardware() {
  constexpr u32 kTries = 10, kPause = 10'000;  // microseconds
  auto reset = stream.read<Reset>();
  reset.resets = 1;
  stream.write_direct(reset);
  const auto is_over = [this] {
    return !stream.read<EngineStatus>().is_busy && !stream.read<PanelSignalStatus>().busy &&
           stream.read<ResetStatus>().is_done;
  };
  for (u32 i = 0; !is_over(); ++i) {
    if (i == kTries) {
      log_error("GXV %s: the hardware does not end its reset\n", "reset_display");
      break;
    }
    sleep_for(kPause);
  }
  auto hold = stream.read<FrameHold>();
  hold.holds = 0;
  stream.write_direct(hold);
}

}  // namespace GXV
