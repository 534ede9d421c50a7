// Bus controller for the sequencers with an SPI bus, which receives a word for each transmitted word. The chip's select
// line is determined by the sequencer's channel.
#pragma once
#include "hub/buses/sequencer/sequencer_controller.h"

class SPISCMController : public SequencerController {
 public:
  using SequencerController::SequencerController;

  void configureBus(HMXBusChannel& channel, const HMXBusSetup* setup) override;
  void applyBusConfig(HMXBusChannel& channel, const scm_channel_config* configuration) override;

  u32 programWordCount(const HMXBusChannel& channel, HMXSequence sequence) const override;
  u32 resultWordCount(const HMXBusChannel& channel, HMXSequence sequence) const override {
    return programWordCount(channel, sequence);
  }
  void encodeProgram(const HMXBusChannel& channel, HMXSequence sequence,
                     std::span<u32> program) const override;
  void decodeResults(const HMXBusChannel& channel, HMXSequence sequence, std::span<const u32> words,
                     std::span<std::byte> result) const override;
  // Has no effect: on an SPI bus, a missing answer cannot be detected.
  void installErrorHandler(HMXBusChannel&, scm_handler, void*) override {}
};
