// Bus controller for the sequencers with an I2C bus.
#pragma once
#include "hub/buses/sequencer/sequencer_controller.h"

class I2CSCMController : public SequencerController {
 public:
  using SequencerController::SequencerController;

  void configureBus(HMXBusChannel& channel, const HMXBusSetup* setup) override;
  void applyBusConfig(HMXBusChannel& channel, const scm_channel_config* configuration) override;

  u32 programWordCount(const HMXBusChannel& channel, HMXSequence sequence) const override;
  u32 resultWordCount(const HMXBusChannel& channel, HMXSequence sequence) const override;
  void encodeProgram(const HMXBusChannel& channel, HMXSequence sequence,
                     std::span<u32> program) const override;
  void decodeResults(const HMXBusChannel& channel, HMXSequence sequence, std::span<const u32> words,
                     std::span<std::byte> result) const override;
  void installErrorHandler(HMXBusChannel& channel, scm_handler handler, void* context) override;
};
