// Base class of the hardware blocks of the display pipe. The pipe calls the same functions of all blocks, in the same
// order. A block overrides those that it needs, and writes registers only through the stream.
//
// A block accesses the pipe only through PipeServices and the objects that its constructor receives. So its unit test
// needs no pipe.
#pragma once
#include <optional>

#include "display/block_base/panel_type.h"
#include "display/colour/screen_space.h"
#include "display/registry/block_data.h"
#include "display/registry/runtime_properties.h"
#include "display/stream/register_stream.h"
#include "display/surfaces/active_region.h"

namespace GXV {

class UPBlock;
struct BrightnessLimits {  // limits of the panel's brightness, measured at the factory; nits as 16.16 numbers
  std::optional<u32> lowest, highest;
};

enum SystemType : u32 {
  kDefaultSystem = 0,
  kSystemWithoutBootSettings = 1,  // keeps no settings of the boot loader
  // The display's role in the configuration marks it as secondary. By default, the panel then never uses normal mode,
  // in which the display's own controller shows the frames.
  kSecondaryDisplaySystem = 2
};

struct PipeServices {
  virtual void request_kpe() = 0;  // requests a new frame, because something has changed
  // Interrupts of a block are enabled by default.
  virtual void set_block_int_enabled(const UPBlock& block, bool on) = 0;

  // Reads a property of the display from the configuration. Returns false and keeps the values if there is none.
  virtual bool read_node_u32_array(const char* name, std::span<u32> values) = 0;
  u32 read_node_u32(const char* name, u32 default_value) {
    read_node_u32_array(name, {&default_value, 1});
    return default_value;
  }

  // Returns data that the factory has measured for this display, or nothing.
  virtual std::vector<u8> read_host_product_property(const char* name) = 0;
  // Returns a property of the host's service for the display, or nothing.
  virtual std::vector<u8> read_host_display_property(const char* name) = 0;
  virtual void publish(const char* name, u32 value) = 0;  // publishes a value in the host's registry
  virtual void publish_boolean(const char* name, bool value) { publish(name, value); }
  virtual BrightnessLimits get_bright_extrema() { return {}; }
  // Temperature of the device, in degrees (16.16).
  virtual std::optional<s32> read_temperature() { return {}; }
  virtual void on_run_mode_changed(bool /*is_normal*/) {}
  // Allows the display's own controller, which shows the frames in normal mode, to access the panel.
  virtual void set_panel_access_by_controller(bool /*on*/) {}
  // Receives the register writes that dim the layers by one step. Pipes that can apply them to the displayed picture
  // override this function. For all others, the writes in the next frame are enough.
  virtual void dimming_buffer_ready(const RepeatableCommand&) {}
  virtual bool is_changing_mode() const { return false; }  // whether an external display is changing its mode
  virtual bool is_panel_off() const { return false; }      // whether this firmware has yet to light the panel
  virtual void publish_u64(const char* name, u64 value) = 0;
  // `scale` is the factor for the requested brightness, as a 16.16 number.
  virtual void publish_brightness_scale(u32 scale) { publish("Brightness_Scale", scale); }

  // Return frequencies in Hz; 0: unknown.
  virtual u64 getClockFrequency(u32 index) = 0;  // 0: clock of the pipe, 1: pixel clock of the panel
  virtual u64 read_frequency(const char* name) = 0;

  // Returns whether the pixels themselves are dimmed instead of the backlight.
  bool pcc_brightness_mode() const { return !system_type && !is_external_link; }

  VelkoRegisterStream stream;
  PropMgr properties;
  GXVBlockManager block_data;
  u32 width = 0, height = 0;                         // size of the panel
  ScreenColourSpace screen_space = kDisplayP3Space;  // colour space of the panel's picture
  // Luminance of white after all corrections, relative to white without them (16.16).
  u32 white_luminance = 0x1'0000;
  u32 highest_brightness = 650 << 16;  // nits as a 16.16 number
  const PanelType* panel = &kPanelTypes[0];
  u32 system_type = kDefaultSystem;
  bool is_for_boot_loader = false;  // this image was loaded for the boot loader and will be replaced
  bool is_lcd = false;              // the panel has a backlight
  bool is_headless = false;         // there is no panel
  bool is_external_link = false;    // the link leads to an external display
  bool is_bypassed = false;         // the picture passes the blocks unchanged

 protected:
  ~PipeServices() = default;
};

class UPBlock : public PropertyOwner {
 public:
  explicit UPBlock(PipeServices& pipe) : pipe(pipe), stream(pipe.stream) {}
  UPBlock(const UPBlock&) = delete;

  // Start and power. If one of these functions returns false, the display does not start.
  // `did_boot` is called once, while the registers still contain the settings of the boot loader.
  virtual bool did_boot() { return true; }
  virtual bool did_power_on() {
    mark_all_registers_dirty();
    return true;
  }
  virtual bool did_program_static() { return true; }  // called after all blocks have been powered on
  virtual void did_stop() {}                          // called when no more frames follow
  virtual void will_power_off() {}
  // Called when the hardware may have lost its settings, because it was without power or a frame was not applied. The
  // next frame must then write all registers. Blocks that remember what they have written must reset this here, and
  // nowhere else.
  virtual void mark_all_registers_dirty() { needs_full_program = settings_changed = true; }

  // Programming of frames.
  virtual bool verify_swap(const SwapRequest&) { return true; }  // called outside the gate
  virtual GXVStatus program_frame(const SwapRequest&, bool /*is_passthrough*/) { return GXV_OK; }
  // Returns whether the frame may be a partial update, which changes only a region of the panel.
  virtual bool is_ready(ActiveRegion&) { return true; }
  virtual GXVStatus program_active_region(const ActiveRegion&) { return GXV_OK; }

  // Interrupts of the pipe
  virtual u32 int_mask() const { return 0; }  // bits of the interrupt status that the block handles
  virtual void int_handler(u32 /*status*/, u32 /*frame*/) {}

  virtual u32 read_status() { return 0; }  // a status register of the block, for the host

  GXVStatus on_property_changed(RuntimeProperty, bool is_new) override {
    if (is_new) {
      settings_changed = true;
      pipe.request_kpe();
    }
    return GXV_OK;
  }

  // Whether the block collects data of whole frames for the host, which prevents partial updates.
  bool held = false;
  void hold(bool on) {
    if (std::exchange(held, on) != on) mark_all_registers_dirty();
  }

 protected:
  ~UPBlock() = default;

  PipeServices& pipe;
  VelkoRegisterStream& stream;
  bool needs_full_program = false;  // whether the next frame must write all registers
  bool settings_changed = true;     // whether settings have changed since `program_frame` last applied them
};

}  // namespace GXV
