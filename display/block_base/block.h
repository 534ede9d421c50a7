// A hardware block of the display pipe. The pipe takes all its blocks through the same stations; a block overrides
// those where it has something to do, and writes registers through the stream only.
//
// A block knows no more of the pipe than PipeServices, and what it is given when it is made. So its test needs no pipe.
#pragma once
#include <optional>

#include "display/colour/screen_space.h"
#include "display/registry/block_data.h"
#include "display/registry/runtime_properties.h"
#include "display/stream/register_stream.h"
#include "display/surfaces/active_region.h"

namespace GXV {

class UPBlock;
struct BrightnessLimits {  // of the panel, as the factory has measured them; nits in 16.16
  std::optional<u32> lowest, highest;
};

enum SystemType : u32 {
  kUsualSystem = 0,
  kFreshSystem = 1,     // takes nothing over from the boot loader
  kSecondarySystem = 2  // beside the one that has the display
};

struct PipeServices {
  virtual void request_kpe() = 0;  // something has changed that a frame must program
  virtual void set_block_int_enabled(const UPBlock& block, bool on) = 0;  // they are at first

  // A property of the display in the configuration. False, and the values stay, if there is none.
  virtual bool read_node_u32_array(const char* name, std::span<u32> values) = 0;
  u32 read_node(const char* name, u32 otherwise) {
    read_node_u32_array(name, {&otherwise, 1});
    return otherwise;
  }

  // What the factory has measured of this display. Empty if there is nothing.
  virtual std::vector<u8> read_product_data(const char* name) = 0;
  virtual std::vector<u8> read_provider_data(const char* name) = 0;  // what the display's provider knows
  virtual void publish(const char* name, u32 value) = 0;             // in the host's registry
  virtual void publish_boolean(const char* name, bool value) { publish(name, value); }
  virtual BrightnessLimits get_bright_extrema() { return {}; }
  virtual std::optional<s32> read_temperature() { return {}; }  // of the device, degrees in 16.16
  virtual void run_mode_changed(bool /*is_normal*/) {}
  virtual void let_controller_speak(bool /*on*/) {}  // to the panel: the processor that runs the frames
  // A step of the dimming, which each layer's next frame brings, too. For a pipe that can dim what is shown without one.
  virtual void dimming_buffer_ready(const PinnedCommand&) {}
  virtual bool is_changing_mode() const { return false; }  // of a display that can be unplugged
  virtual void publish_long(const char* name, u64 value) = 0;
  virtual void publish_brightness_scale(u32 scale) { publish("Brightness_Scale", scale); }  // 16.16

  // Hz; 0: nobody knows
  virtual u64 getClockFrequency(u32 index) = 0;  // 0: the pipe's own, 1: of the panel's pixels
  virtual u64 read_frequency(const char* name) = 0;

  // Pixels are dimmed themselves, and not the light behind them.
  bool pcc_brightness_mode() const { return !system_type && !is_external_link; }

  VelkoRegisterStream stream;
  PropMgr properties;
  GXVBlockManager block_data;
  u32 width = 0, height = 0;                   // of the panel
  ScreenSpace screen_space = kDisplayP3Space;  // of its picture
  u32 white_luminance = 0x1'0000;              // after all corrections, of what it could be; 16.16
  u32 highest_brightness = 650 << 16;          // nits in 16.16
  u32 panel = 1;                               // its kind, as the hardware's documents number them
  u32 system_type = kUsualSystem;
  bool is_for_boot_loader = false;  // the image was loaded by it, and another one follows
  bool is_lcd = false;              // it has a light behind it
  bool is_headless = false;         // there is none
  bool is_external_link = false;    // it can be unplugged
  bool is_bypassed = false;         // the picture goes through unchanged

 protected:
  ~PipeServices() = default;
};

class UPBlock : public PropertyOwner {
 public:
  explicit UPBlock(PipeServices& pipe) : pipe(pipe), stream(pipe.stream) {}
  UPBlock(const UPBlock&) = delete;

  // Start, and power. False: the display does not come up.
  // Once, while the registers are still as the boot loader has left them.
  virtual bool did_boot() { return true; }
  virtual bool did_power_on() {
    require_full_program();
    return true;
  }
  virtual bool did_program_static() { return true; }  // after all others have been powered on
  virtual void did_stop() {}                          // no more frames go out
  virtual void will_power_off() {}
  // The hardware may lack what was written, as it had no power or a frame has not reached it: the next one writes all of it.
  // Whoever remembers what he has written forgets it here, and nowhere else.
  virtual void require_full_program() { needs_full_program = settings_changed = true; }

  // Frames
  virtual bool verify_swap(const SwapRequest&) { return true; }  // outside the gate
  virtual GXVStatus program_frame(const SwapRequest&, bool /*is_passthrough*/) { return GXV_OK; }
  virtual bool is_ready(ActiveRegion&) { return true; }  // to update a part of the panel only
  virtual GXVStatus program_active_region(const ActiveRegion&) { return GXV_OK; }

  // Interrupts of the pipe
  virtual u32 int_mask() const { return 0; }  // bits of its status that the block serves
  virtual void int_handler(u32 /*status*/, u32 /*frame*/) {}

  virtual u32 read_status() { return 0; }  // a checksum of what the block has made, while it is held

  GXVStatus property_changed(RuntimeProperty, bool is_new) override {
    if (is_new) {
      settings_changed = true;
      pipe.request_kpe();
    }
    return GXV_OK;
  }

  bool held = false;  // adds up whole frames for the host, and so allows no partial updates
  void hold(bool on) {
    if (std::exchange(held, on) != on) require_full_program();
  }

 protected:
  ~UPBlock() = default;

  PipeServices& pipe;
  VelkoRegisterStream& stream;
  bool needs_full_program = false;  // with the next frame
  bool settings_changed = true;     // since program_frame has last looked at the block's properties
};

}  // namespace GXV
