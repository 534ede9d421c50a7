#include "display/pipeline/pipe.h"

#include "display/main/devices.h"
#include "display/pipeline/unified_pipeline.h"

namespace GXV {
namespace {
union FrameTrigger {
  static constexpr u32 offset = 0x4602C;
  u32 word = 0;
  Field32<8, 11> frame;
  Bit32<12> triggered;
};
using FrameOutput = FigureRegister<0x45888>;
using ActiveSize = PairRegister<0x4802C>;  // height, width

template <u32 at>
union InterruptRegister {
  static constexpr u32 offset = at;
  u32 word = 0;
  Bit32<0> mode_changed;  // belongs to whoever waits for it
  Bit32<10> frame_done;
  Bit32<20> frame_started;
};
using InterruptStatus = InterruptRegister<0x45828>;  // ones written clear it
using InterruptEnable = InterruptRegister<0x4582C>;
}  // namespace

bool UPPipe::did_boot(std::string_view panel) {
  if (!tunables_.select(panel)) return false;
  KSQ_require(KSQ_dev_map_registers(&display_pipe_window));
  stream.init(display_pipe_window);
  for (UPBlock* const block : blocks_) block->did_boot();
  interrupt_.init<&UPPipe::int_handler, &UPPipe::int_filter>(*this, framebuffer_.workloop,
                                                             display_frame_line);
  return true;
}

void UPPipe::did_power_on() {
  stream.write_base = VelkoRegisterStream::kImmediate;
  for (UPBlock* const block : blocks_) block->did_power_on();
  InterruptEnable enable;
  enable.frame_done = enable.frame_started = 1;
  stream.write(enable);
  stream.write(FrameOutput{1});
  stream.write_base = 0;
}

void UPPipe::will_power_off() {
  stream.write(FrameOutput{0});
  stream.write(InterruptEnable{});
}

void UPPipe::get_active_size(u32* width, u32* height) const {
  const auto size = stream.read<ActiveSize>();
  *width = size.low;
  *height = size.high;
}

void UPPipe::request_kpe() { framebuffer_.request_kpe(); }

UPPipe::Crossbar UPPipe::layer_crossbar(const SwapRequest& request) const {
  Crossbar planes{};
  u32 used = 0;
  for (const u32 index : {2, 0, 1}) {
    const Layer& layer = framebuffer_.layer_after(request, index);
    if (layer.is_shown() && used < kPlanes) planes[used++] = &layer;
  }
  return planes;
}

GXVStatus UPPipe::program_swap(const SwapRequest& request, u32 frame_index) {
  const Crossbar planes = layer_crossbar(request);
  for (u32 i = 0; i < kPlanes; ++i) planes_[i].program_layer(planes[i]);
  blend_.program_inputs(request, planes);
  for (UPBlock* const block : blocks_)
    if (const GXVStatus status = block->program_frame(request); status != GXV_OK) return status;
  swap_flush_stream(frame_index);
  return GXV_OK;
}

void UPPipe::swap_flush_stream(u32 frame_index) {
  FrameTrigger trigger;
  trigger.frame = frame_index;
  trigger.triggered = 1;
  stream.write(trigger);
}

bool UPPipe::int_filter() {
  auto status = stream.read<InterruptStatus>();
  status.mode_changed = 0;
  stream.write(status);
  return __atomic_or_fetch(&pending_interrupts_, status.word, __ATOMIC_SEQ_CST);
}

void UPPipe::int_handler() {
  const InterruptStatus status{__atomic_exchange_n(&pending_interrupts_, 0, __ATOMIC_SEQ_CST)};
  if (status.frame_done) framebuffer_.frame_done_gated();
}

}  // namespace GXV
