// Generates the frame timings of the panel. Also sends timing information to panels with their own memory.
#pragma once
#include "display/block_base/block.h"

namespace GXV {

struct DisplayTimings {
  enum Source : u32 { kNone = 0, kRunning = 1, kBuiltIn = 2, kConfiguration = 3, kLink = 4 };
  struct Axis {
    u32 active, back_porch, front_porch, sync_width;
  };
  Axis horizontal, vertical;
  Source source;
};

class UPBlock_VFTG_v1 final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  void select_panel(const PanelType& panel) { panel_ = &panel; }

  bool did_boot() override;
  bool did_power_on() override;
  void will_power_off() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  GXVStatus program_active_region(const ActiveRegion& region) override;

  void program_timings();     // writes the timings if they have changed
  bool set_running(bool on);  // returns whether this is a change
  bool is_running() const { return is_running_; }
  void wait_until_stopped() const;  // waits until the last frame is complete
  void write_control(u32 word);
  void set_mipi_mode(bool by_hardware);  // selects whether hardware or software starts the frames
  // Enables the tearing-effect signal, which the panel sends when it starts a new frame.
  void set_te(bool on);
  // Adds this number of columns to the visible part of each line and removes as many from its blanking. Applies to all
  // subsequent timings of a link.
  void set_h_offset(u32 columns) { h_offset_ = columns; }
  void set_timings(const DisplayTimings& timings);
  // Sets the order in which a pixel's components leave the pipe, with values from 0 to 3. Larger ones are treated as 3.
  void set_component_order(u32 first, u32 second, u32 third);
  const DisplayTimings& timings() const { return timings_; }
  // Stores the visible size of the frames, even if the generator is not running. Returns whether it is running.
  bool get_active_size(u32* width, u32* height) const;
  void program_now();  // writes immediately what the next frame would write
  void latch();

  static constexpr u32 active_subframes() { return 1; }  // number of subframes in a frame
  u16 get_te_line() const { return te_line_; }

 private:
  bool read_running_timings(DisplayTimings& timings) const;
  bool get_default_timings(DisplayTimings& timings) const;
  bool find_timings();
  void use_tearing_effect_signal();
  void program_background_colour();

  DisplayTimings timings_{};
  std::array<u32, 3> component_order_{0, 1, 2};
  u32 control_, te_control_ = 0;
  const PanelType* panel_ = nullptr;  // null: the timings are in the configuration
  u32 h_offset_ = 0;
  u16 te_line_ = 0;
  // Whether the tearing-effect signal of the panel was set up; afterwards, the host controls it.
  bool has_panel_signal_ = false;
  bool is_running_ = false;
  bool needs_timings_ = false, needs_background_colour_ = true;
  // Settings that must be written because they were changed or lost.
  bool needs_component_order_ = false, needs_colour_offsets_ = false;
};

}  // namespace GXV
