// Several connections between FIFOs of the audio processor and serial units (connections.h). They are used as one: each
// operation is applied to all of them in turn.
#pragma once
#include "hub/audio/drivers/krov/connections.h"

namespace krov {
struct CompositeConnectionConfiguration {
  const FrameSource* sources;  // a frame source for each connection
  u64 count;
};

class CompositeConnection final : public ConfiguredComponent<CompositeConnectionConfiguration> {
 public:
  constexpr CompositeConnection(u32 id, std::span<FifoConnection> receivers,
                                std::span<FifoConnection> senders,
                                const CompositeConnectionConfiguration& first)
      : ConfiguredComponent(id, 'lcom', first), receivers_(receivers), senders_(senders) {}

  IoStatus primeFIFO();

 private:
  bool is_reference_counted() const override { return true; }
  bool accepts_configuration(Bytes configuration) const override;
  bool is_valid(const CompositeConnectionConfiguration& configuration) const override;
  bool matches_configuration(Bytes configuration) const override;
  IoStatus perform_configure() override;
  IoStatus perform_deconfigure() override;
  IoStatus perform_clear_config() override;
  IoStatus perform_enable(bool on) override;
  IoStatus set_hardware_powered(bool on) override;

  u64 count() const { return receivers_.size() + senders_.size(); }
  FifoConnection& connection(u64 i) const {
    return i < receivers_.size() ? receivers_[i] : senders_[i - receivers_.size()];
  }
  template <typename Action>
  IoStatus for_each_connection(Action action) const;

  const std::span<FifoConnection> receivers_, senders_;
};

// Controls the connections (connections.h) of all serial units that the amplifier uses.
extern CompositeConnection composite;
extern const CompositeConnectionConfiguration kAmplifierFifoConnectionConfig;
}  // namespace krov
