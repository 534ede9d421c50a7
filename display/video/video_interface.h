// The link between the pipe and the panel. It carries the picture, is started and stopped, and has different modes. Its
// events are sent on a separate thread, outside the gate of the framebuffer.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "display/library/ref_counted.h"
#include "display/protocol/status.h"
#include "display/registry/platform_functions.h"
#include "display/video/chromaticity.h"

// A mode of the link. The blanking times are in pixels and lines.
struct VideoTiming {
  u32 id, width, height;
  u32 rate;               // refresh rate in Hz, with 16 fractional bits
  bool is_split = false;  // the picture is transferred as two separate halves
  struct Blanking {
    u32 before, after, sync;
  };
  Blanking horizontal{}, vertical{};
};
struct VideoColour {
  u32 id, colorimetry, transfer_function, encoding, bits_per_component;
  u32 range = 0;
};
struct VideoMode {
  VideoTiming timing;
  VideoColour colour;
};
using CompressionParameters = std::array<u8, 128>;  // parameters for the decoder of the display

// The properties that an external display reports; null: not reported.
struct VideoSink {
  Ref<ZLKArray> timings, colours;
  Ref<ZLKObject> attributes, transport, identity, container;
};

class VideoInterface : public RefCounted {
 public:
  class Listener {
   public:
    virtual void plugged(bool is_plugged) = 0;
    virtual void link_ready() = 0;
    virtual GXVStatus mode_chosen(u32 colour_id, u32 timing_id) = 0;
    virtual void link_refused() = 0;            // called if no display is connected
    virtual void may_light_from(u64 time) = 0;  // the display has just got its power; `time` in ticks

    // Called if the link is too slow for uncompressed pictures. Runs inside the link's gate, so it must not wait.
    virtual GXVStatus compress(const VideoMode& mode, CompressionParameters& parameters) = 0;

   protected:
    ~Listener() = default;
  };

  virtual bool is_link_ready() const = 0;
  // false: the panel lights up as soon as the link starts.
  virtual bool lights_panel() const { return false; }
  virtual bool set_mode(u32 colour_id, u32 timing_id) = 0;
  virtual bool is_plugged() const { return is_link_ready(); }
  // Returns the link's modes; empty if the link does not report them.
  virtual std::vector<VideoTiming> timings() const { return {}; }
  virtual std::vector<VideoColour> colours() const { return {}; }

  void arm_fn_search();  // binds a function of the host that switches the panel; requires the host's driver

  virtual std::optional<VideoMode> mode() const { return std::nullopt; }  // returns the selected mode
  virtual VideoSink sink() const { return {}; }
  std::optional<DisplayPrimaries> primaries(bool for_dolby_vision) const;

  // Called after anybody, including the host, has switched the link on or off.
  virtual void link_switched() {}

  // Called when the state of the display changes.
  // `power_on` returns the time in ticks from which the display may be lit; 0: immediately.
  virtual u64 power_on() { return 0; }
  virtual void enter_low_power() {}  // called when nothing more will be displayed
  // Called after the last picture; comes_back: pictures will follow in another mode.
  virtual void did_power_off(bool /*comes_back*/) {}
  virtual void set_visible(bool) {}
  virtual bool can_stay_on() const { return true; }
  virtual void set_always_on(bool) {}  // the panel refreshes itself in low-power mode
  // Allows the display's own controller, which runs the frames in normal mode, to access the panel.
  virtual void let_controller_speak(bool) {}
  virtual void set_vsh_value(u32) {}    // supply voltage of the panel in steps
  virtual void set_measurable(bool) {}  // selects whether the panel's supply voltage can be measured
  virtual void set_temperature(u32 /*degrees, 16 bits behind the point*/) {}
  virtual void set_variable_refresh(bool) {}  // takes effect when the link is started the next time

 private:
  Ref<GXV::UPVAFProxy> panel_function_;  // null if there is none
};

// The link before the display has started.
class VideoInterfaceNone final : public VideoInterface {
 public:
  u32 type_tag() const override { return 'VIDN'; }
  bool is_link_ready() const override { return false; }
  bool set_mode(u32, u32) override { return false; }
  bool can_stay_on() const override { return false; }
};

// The link of a display that is always ready and needs no control, or that the host controls.
class VideoInterfaceStub final : public VideoInterface {
 public:
  explicit VideoInterfaceStub(Listener& listener);
  u32 type_tag() const override { return 'VIDS'; }

  bool is_link_ready() const override { return true; }
  bool set_mode(u32 colour_id, u32 timing_id) override;

 private:
  Listener& listener_;
};
