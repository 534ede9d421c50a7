// Service "cvl_detent": plays a click for each step of the rotary input. The faster the input is turned, the weaker the
// clicks are.
#pragma once
#include <array>

#include "hub/framework/services/service.h"
#include "hub/haptics/protocol.h"
#include "hub/links/sensing/protocol.h"
#include "hub/sensors/iir_filter.h"

class CVLDetent final : public HMXService {
 public:
  void systemReady(RunLoop&) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;

 private:
  enum Property : u32 {
    kClickGainCurve = 208,
    kStepCount = 209,
    kLatestStep = 210,
    kLatestClick = 211,
    kSmoothing = 212,
    kSmoothingState = 213,
    kNewFilterSetting = 214,
    kCurrentFilterSetting = 215,
    kUnusedSetting216 = 216,  // stored, but has no effect
    kUnusedSetting217 = 217,
  };
  enum Direction : u32 { forwards, backwards, kDirectionCount };

  IoStatus set_click_gain_curve(Reader data);
  IoStatus get_click_gain_curve(Reader request, Writer& out) const;
  IoStatus set_filter(Reader data);
  IoStatus get_filter(Writer& out) const;
  void set_smoothing(bool on);
  void apply_filter();

  enum class TraceEvent : u32 {
    speed_measured = 21,  // arguments: number of steps, whether they are backwards, their duration, speed
    clicked = 23,         // identifier of the play request, speed of the input, gains of both haptic channels
    step_received = 24,   // number of steps so far, time
  };
  static void trace(TraceEvent event, u32 first, u32 second, u32 third = 0, u32 fourth = 0);
  void handle_detent_step(const DetentEvent& step);
  u32 click_gain(u32 speed, u32 channel, Direction direction) const;

  ServiceRecord* haptics_ = nullptr;
  u32 steps_ = 0;
  u16 clicks_ = 0;
  DetentEvent last_step_{};
  PlayDetentRequest last_click_{};
  u64 setting217_ = 1'000'000;
  u8 setting216_ = 1;

  bool is_smoothing_ = false;
  u32 order_ = 1;
  std::array<float, 3> numerator_{0.7f};
  std::array<float, 2> denominator_{-0.3f};
  IIRFilter filter_;

  using Curves = std::array<DetentCurve, kDirectionCount>;
  static constexpr DetentCurve kFirstChannelClickGainCurve{-5.71e-6f, 0.01f, 300, 1000},
      kSecondChannelClickGainCurve{-1e-4f, 0.32f, 300, 1000};
  std::array<Curves, kHapticChannelCount> curves_{
      Curves{kFirstChannelClickGainCurve, kFirstChannelClickGainCurve},
      Curves{kSecondChannelClickGainCurve, kSecondChannelClickGainCurve}};
};
