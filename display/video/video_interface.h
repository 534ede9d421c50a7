// The link between the display pipe and the panel or external display. It carries the picture, can be started and
// stopped, and has different modes. A listener is notified of the link's events on a separate thread, outside the gate
// of the framebuffer.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "display/library/ref_counted.h"
#include "display/protocol/status.h"
#include "display/registry/platform_functions.h"
#include "display/video/chromaticity.h"

// A timing mode of the link. The blanking times are in pixels and lines.
struct VideoTiming {
  u32 id, width, height;
  u32 rate;               // refresh rate in Hz, with 16 fractional bits
  bool is_split = false;  // the picture is transferred as two separate halves
  struct Blanking {
    u32 back_porch, front_porch, sync_width;
  };
  Blanking horizontal{}, vertical{};
};
struct VideoColourMode {
  u32 id, colorimetry, transfer_function, encoding, bits_per_component;
  u32 range = 0;
};
struct VideoMode {
  VideoTiming timing;
  VideoColourMode colour;
};
// Parameters for the display's decoder of compressed pictures.
using CompressionParameters = std::array<u8, 128>;

// The properties that an external display has reported. Those that it has not reported are null.
struct VideoSink {
  Ref<ZLKArray> timings, colours;
  Ref<ZLKObject> attributes, transport, identity, container;
};

class VideoInterface : public RefCounted {
 public:
  class Listener {
   public:
    virtual void on_connection_changed(bool is_connected) = 0;
    virtual void on_link_ready() = 0;
    // The panel receives no more pictures, and does not refresh itself either.
    virtual void on_link_stopped() = 0;
    virtual GXVStatus on_mode_selected(u32 colour_id, u32 timing_id) = 0;
    virtual void on_no_display_found() = 0;  // called if no display answers on the link
    // Called when the display has just received power. `time` is the earliest time at which it may be lit, in ticks.
    virtual void set_earliest_light_up_time(u64 time) = 0;

    // Called if the link is too slow for uncompressed pictures. This function runs in the link's gate, so it must not
    // wait.
    virtual GXVStatus fill_compression_parameters(const VideoMode& mode,
                                                  CompressionParameters& parameters) = 0;

   protected:
    ~Listener() = default;
  };

  virtual bool is_link_ready() const = 0;
  // Returns whether the panel must be lit by a separate call. Otherwise it lights up as soon as the link starts.
  virtual bool requires_light_up_call() const { return false; }
  // Returns false if the link refuses the mode. The link then returns to its previous mode, if it had one.
  virtual bool set_mode(u32 colour_id, u32 timing_id) = 0;
  virtual bool is_display_connected() const { return is_link_ready(); }
  // Return the possible modes of the link. The lists are empty if the link does not report its modes.
  virtual std::vector<VideoTiming> timings() const { return {}; }
  virtual std::vector<VideoColourMode> colours() const { return {}; }

  // Requests access to the host's function "lcd_enable", which switches the panel on and off. The host's driver must
  // have started.
  void request_lcd_enable_function();

  virtual std::optional<VideoMode> mode() const { return std::nullopt; }  // returns the selected mode
  virtual VideoSink sink() const { return {}; }
  std::optional<DisplayPrimaries> primaries(bool for_dolby_vision) const;

  // Called after the link was switched on or off, by this firmware or by the host.
  virtual void on_link_power_changed() {}

  // The following functions are called when the state of the display changes.
  // `power_on` returns the time in ticks from which the display may be lit; 0: immediately.
  virtual u64 power_on() { return 0; }
  virtual void enter_low_power() {}  // called when no more pictures will be displayed for now
  // Called after the last picture. `comes_back` is true if pictures will follow in another mode.
  virtual void did_power_off(bool /*comes_back*/) {}
  virtual void set_display_visible(bool) {}
  virtual bool supports_always_on() const { return true; }
  // In always-on mode, the panel refreshes itself while the link is in low-power mode.
  virtual void set_always_on(bool) {}
  // Selects whether the display's own controller, which shows the frames in normal mode, may access the panel.
  virtual void set_panel_access_by_controller(bool) {}
  virtual void set_vsh_value(u32) {}  // sets the panel's supply voltage: the value for the panel's register
  virtual void enable_vsh_measurement(bool) {}  // selects whether the panel's supply voltage can be measured
  virtual void set_temperature(u32 /*degrees, 16 bits behind the point*/) {}
  virtual void set_variable_refresh(bool) {}  // takes effect when the link is started the next time

 private:
  Ref<GXV::UPVAFProxy> panel_function_;  // the host's function that switches the panel; null if there is none
};

// Replaces the link until the display has started.
class NullVideoInterface final : public VideoInterface {
 public:
  u32 type_tag() const override { return 'VIDN'; }
  bool is_link_ready() const override { return false; }
  bool set_mode(u32, u32) override { return false; }
  bool supports_always_on() const override { return false; }
};

// The link of a display that needs no control by this firmware: it is always ready, or the host controls it.
class VideoInterfaceStub final : public VideoInterface {
 public:
  explicit VideoInterfaceStub(Listener& listener);
  u32 type_tag() const override { return 'VIDS'; }

  bool is_link_ready() const override { return true; }
  bool set_mode(u32 colour_id, u32 timing_id) override;

 private:
  Listener& listener_;
};
