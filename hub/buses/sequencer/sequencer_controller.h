// Base class for buses behind a sequencer, which executes programs that consist of words. The format of the words
// depends on the bus: see spi_scm_controller.h and i2c_scm_controller.h.
#pragma once
#include <optional>

#include "hub/buses/sequencer/channel_state.h"
#include "kernel/drivers/scm/sequencer.h"

class SequencerController : public SCMController {
 public:
  struct CompletionEvent {
    u64 time;  // in microseconds
    KSQ_status status;
    u32 channel;
    u64 detail;
  };

  constexpr explicit SequencerController(Sequencer& sequencer, bool resets_after_timeout = false)
      : sequencer_(sequencer), resets_after_timeout_(resets_after_timeout) {}

  void attachChannel(HMXBusChannel& channel) override;
  KSQ_status transfer(HMXBusChannel& channel, HMXSequence sequence, std::span<std::byte> result) override;
  void enableChannel(HMXBusChannel& channel, u32 trigger) override;
  void disableChannel(HMXBusChannel& channel) override;
  void setBuffers(HMXBusChannel& channel, std::span<std::byte> program,
                  std::span<std::byte> results) override;
  void startOneShot(HMXBusChannel& channel, HMXSequence sequence, HMXCompletionCallback completion) override;
  void startTriggered(HMXBusChannel& channel, HMXSequence sequence, u32 frames, u32 trigger,
                      HMXCompletionCallback completion) override;
  void startTimed(HMXBusChannel& channel, HMXSequence sequence, u32 period,
                  HMXCompletionCallback completion) override;
  void startTimedRing(HMXBusChannel& channel, HMXSequence sequence, u32 frames, u32 period,
                      HMXCompletionCallback completion) override;
  void start(HMXBusChannel& channel) override;
  void setEnabled(HMXBusChannel& channel, bool on) override;
  void stopTrigger(HMXBusChannel& channel) override;
  void flush(HMXBusChannel& channel) override;
  void set_frames_per_interrupt(HMXBusChannel& channel, u32 frames) override;
  void recover(HMXBusChannel& channel) override;
  void stop(HMXBusChannel& channel) override;
  u32 fetchResult(HMXBusChannel& channel, HMXSequence sequence, std::span<std::byte> result,
                  u64* time) override;
  u32 resultFrameBytes(HMXBusChannel& channel, HMXSequence sequence) override;

  u32 events = 0;  // number of bus errors and recoveries
  CompletionEvent last_events[10]{};

  // These functions are implemented for each type of bus.
  virtual u32 programWordCount(const HMXBusChannel& channel, HMXSequence sequence) const = 0;
  virtual u32 resultWordCount(const HMXBusChannel& channel, HMXSequence sequence) const = 0;
  virtual void encodeProgram(const HMXBusChannel& channel, HMXSequence sequence,
                             std::span<u32> program) const = 0;
  virtual void decodeResults(const HMXBusChannel& channel, HMXSequence sequence, std::span<const u32> words,
                             std::span<std::byte> result) const = 0;
  virtual void installErrorHandler(HMXBusChannel& channel, scm_handler handler, void* context) = 0;

 protected:
  void apply_configuration(HMXBusChannel& channel, const scm_channel_config& configuration);
  ~SequencerController() = default;

  Sequencer& sequencer_;

 private:
  void load(HMXBusChannel& channel, HMXSequence sequence, SCMChannelState::Mode mode, u32 frames,
            HMXCompletionCallback completion);
  void attach_memory(HMXBusChannel& channel);
  void arm_trigger(HMXBusChannel& channel);
  void arm_timer(HMXBusChannel& channel);
  void register_callbacks(HMXBusChannel& channel);
  static void completed(Sequencer*, u32, void* channel);
  static void on_transfer_failed(Sequencer*, u32, void* channel);
  static u32 logDeviceEvent(Sequencer*, u32 channel, void* controller, u32 kind, KSQ_status status,
                            u64 detail);

  const bool resets_after_timeout_;
  bool has_event_hook_ = false;
};

void DumpSequence(const HMXRegisterPort& port, HMXSequence sequence);

// Writes words of a program, and stops the image if they do not fit.
class ProgramWriter {
 public:
  explicit ProgramWriter(std::span<u32> words) : words_(words) {}
  void write(u32 word);

 private:
  std::span<u32> words_;
  std::size_t used_ = 0;
};
