// Measures the ambient loudness: switches the microphone on for a while in each period and computes a level from its
// samples. Everything runs on the run loop that is passed to Initialize().
#pragma once
#include "hub/audio/exposure/measurement.h"
#include "hub/framework/run_loops/run_loop.h"

class ExposureEngine {
 public:
  // Controls the microphone and sends events to the host.
  class Delegate {
   public:
    virtual IoStatus enable_input(bool on) = 0;  // switches the microphone, and waits until this is done
    virtual IoStatus send_event(const ExposureEvent& event) = 0;

   protected:
    ~Delegate() = default;
  };
  enum class State : u32 { created = 'init', running = 'runn', idle = 'idle' };

  void Initialize(RunLoop& run_loop);
  IoStatus RegisterEnvSenseInfoPriv(Delegate& owner, const MicrophoneInfo& microphone);

  IoStatus ConfigureDosimetry(const ExposureConfiguration& wanted, const MicrophoneInfo& microphone);
  IoStatus StartDosimetry();
  IoStatus ResetDosimetry();  // resets the measurement, even if it returns that the microphone stays on
  void Process(std::span<const s16> samples, bool is_disturbed);
  // While measuring is paused, other clients can use the microphone.
  void CtrlCmdPauseIO(bool pause) { is_paused_ = pause; }
  State GetState() const { return state_; }

  ExposureMeasurement measurement;

 private:
  IoStatus acquire_input();
  IoStatus release_input();
  void begin_period();
  void end_window();
  void finish(u32 elapsed);

  Delegate* owner_ = nullptr;
  TimerRunLoopEventSource period_{}, window_{};
  State state_ = State::created;
  bool has_input_ = false, is_paused_ = false;
};
