// The PDM interface, which receives a microphone's bits, and the decimator, which converts them to samples.
#pragma once
#include "hub/audio/drivers/component.h"

struct [[gnu::packed]] DecimatorFilter {
  std::array<u8, 3> ratios;  // decimation ratios of the three stages
  std::array<u8, 3> lengths;
  u8 sample_bits;
  u8 burst;  // number of samples that the interface transfers at a time: 1, 2 or 4
  u32 coefficient_count;
  std::array<s32, 121> coefficients;  // coefficients of all stages, one stage after another

  constexpr u32 ratio() const { return ratios[0] * ratios[1] * ratios[2]; }
};
static_assert(sizeof(DecimatorFilter) == 496);

struct PdmInterfaceConfiguration {
  u32 channels;  // a bit for each channel
  u8 shift;      // position of the samples in the words of the FIFO
  u8 burst;
  u16 reserved = 0;
};
class PdmInterface final : public ConfiguredComponent<PdmInterfaceConfiguration> {
 public:
  constexpr PdmInterface() : ConfiguredComponent('pdmc', 'pdmc') {}

  IoStatus enableClock(bool) { return IoStatus::ok; }  // this chip has no switch for the clock

 private:
  bool is_valid(const PdmInterfaceConfiguration& configuration) const override;
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
  IoStatus perform_reset() override;
};
extern PdmInterface pdm_interface;

struct DecimatorChannel {
  u8 has_negative_polarity, phase;
};
// The filter and the channel must exist until the configuration is cleared.
struct DecimatorConfiguration {
  const DecimatorFilter* filter;
  const DecimatorChannel* channel;
};
class Decimator final : public ConfiguredComponent<DecimatorConfiguration> {
 public:
  constexpr explicit Decimator(u32 number) : ConfiguredComponent('dec0' + number, 'deci') {}

  IoStatus getDecimatorRatio(u32& ratio) const;

 private:
  bool is_valid(const DecimatorConfiguration& configuration) const override;
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
};
extern Decimator pdm_decimator;
