// The display pipe: its hardware blocks, in the orders in which they are started and programmed, and its interrupt.
#pragma once
#include "display/blocks/blend.h"
#include "display/blocks/config.h"
#include "display/blocks/layer_pipe.h"
#include "display/blocks/tunables.h"
#include "display/library/event_source.h"

class UnifiedPipeline;

namespace GXV {

class UPPipe final : public PipeServices {
 public:
  explicit UPPipe(UnifiedPipeline& framebuffer) : framebuffer_(framebuffer) {}

  bool did_boot(std::string_view panel);
  void did_power_on();
  void will_power_off();

  bool verify_surfaces(const SwapRequest& request);
  GXVStatus program_swap(const SwapRequest& request, u32 frame_index);
  void get_active_size(u32* width, u32* height) const;
  void request_kpe() override;

 private:
  static constexpr u32 kPlanes = UPBlock_Blend_v1::kInputs;
  using Crossbar = std::array<const Layer*, kPlanes>;  // what each plane shows

  Crossbar layer_crossbar(const SwapRequest& request) const;
  void swap_flush_stream(u32 frame_index);
  bool int_filter();  // in interrupt context
  void int_handler();

  UnifiedPipeline& framebuffer_;
  GXV::UPInterruptEventSource interrupt_;
  u32 pending_interrupts_ = 0;  // changed atomically

  // A block is a member and has its place in the order in which all are started and programmed.
  UPBlock_Tunables_v1 tunables_{*this};
  UPBlock_Config config_{*this};
  UPBlock_GenPipe_v2 planes_[kPlanes]{{*this, 0}, {*this, 1}};
  UPBlock_Blend_v1 blend_{*this};
  UPBlock* const blocks_[5]{&tunables_, &config_, &planes_[0], &planes_[1], &blend_};
};

}  // namespace GXV
