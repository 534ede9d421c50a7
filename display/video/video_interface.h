// The way from the pipe to the panel: the link that carries the picture, which comes up, goes down and has modes of its
// own. Its events arrive on a thread of its own, outside the framebuffer's gate.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "display/library/ref_counted.h"
#include "display/protocol/status.h"
#include "display/registry/platform_functions.h"
#include "display/video/chromaticity.h"

// Modes of the link, with its own codes.
struct VideoTiming {
  u32 id, width, height;
  u32 rate;               // 16 bits behind the point
  bool is_split = false;  // into halves that go their own ways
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
using CompressionParameters = std::array<u8, 128>;  // that the display's decoder needs

// What a display that can be unplugged says of itself; null: nothing.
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
    virtual void link_refused() = 0;            // there is no display behind it
    virtual void may_light_from(u64 time) = 0;  // ticks; the display has its power only now

    // The link has no room for whole pictures. This one is called inside the link's gate, so it waits for nobody.
    virtual GXVStatus compress(const VideoMode& mode, CompressionParameters& parameters) = 0;

   protected:
    ~Listener() = default;
  };

  virtual bool is_link_ready() const = 0;
  virtual bool lights_panel() const { return false; }  // false: whoever starts the link does
  virtual bool set_mode(u32 colour_id, u32 timing_id) = 0;
  virtual bool is_plugged() const { return is_link_ready(); }
  virtual std::vector<VideoTiming> timings() const { return {}; }  // none: the link does not say
  virtual std::vector<VideoColour> colours() const { return {}; }

  void arm_fn_search();  // for a function of the host's that switches the panel; its driver is there

  virtual std::optional<VideoMode> mode() const { return std::nullopt; }  // that has been chosen
  virtual VideoSink sink() const { return {}; }
  std::optional<DisplayPrimaries> primaries(bool for_dolby_vision) const;

  virtual void link_switched() {}  // perhaps by somebody else

  // As the display's state changes.
  virtual u64 power_on() { return 0; }                // ticks, from when on it may be lit; 0: at once
  virtual void enter_low_power() {}                   // nothing more is to be seen
  virtual void did_power_off(bool /*comes_back*/) {}  // no more pictures come, or in another mode
  virtual void set_visible(bool) {}
  virtual bool can_stay_on() const { return true; }
  virtual void set_always_on(bool) {}         // the panel refreshes itself while it has low power
  virtual void let_controller_speak(bool) {}  // to the panel: the processor that runs the frames
  virtual void set_vsh_value(u32) {}          // a supply voltage of the panel, in its own steps
  virtual void set_measurable(bool) {}        // that voltage
  virtual void set_temperature(u32 /*degrees, 16 bits behind the point*/) {}
  virtual void set_variable_refresh(bool) {}  // from its next start on

 private:
  Ref<GXV::UPVAFProxy> panel_function_;  // null: there is none
};

// Before the display is started.
class VideoInterfaceNone final : public VideoInterface {
 public:
  u32 type_tag() const override { return 'VIDN'; }
  bool is_link_ready() const override { return false; }
  bool set_mode(u32, u32) override { return false; }
  bool can_stay_on() const override { return false; }
};

// A display that is always there and wants nothing, or that the host looks after.
class VideoInterfaceStub final : public VideoInterface {
 public:
  explicit VideoInterfaceStub(Listener& listener);
  u32 type_tag() const override { return 'VIDS'; }

  bool is_link_ready() const override { return true; }
  bool set_mode(u32 colour_id, u32 timing_id) override;

 private:
  Listener& listener_;
};
