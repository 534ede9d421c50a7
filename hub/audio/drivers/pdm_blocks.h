// The interface that takes a microphone's bits, and the decimator that makes samples of them.
#pragma once
#include "hub/audio/drivers/component.h"

struct [[gnu::packed]] DecimatorFilter {
  std::array<u8, 3> ratios;  // of its stages
  std::array<u8, 3> lengths;
  u8 sample_bits;
  u8 burst;  // samples that the interface hands on at once: 1, 2 or 4
  u32 coefficient_count;
  std::array<s32, 121> coefficients;  // stage by stage

  constexpr u32 ratio() const { return ratios[0] * ratios[1] * ratios[2]; }
};
static_assert(sizeof(DecimatorFilter) == 496);

struct PdmInterfaceConfiguration {
  u32 channels;  // a bit for each
  u8 shift;      // of the samples in its FIFO
  u8 burst;
  u16 reserved = 0;
};
class PdmInterface final : public ConfiguredComponent<PdmInterfaceConfiguration> {
 public:
  constexpr PdmInterface() : ConfiguredComponent('pdmc', 'pdmc') {}

  IoStatus enableClock(bool) { return IoStatus::ok; }  // this chip has no switch for it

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
struct DecimatorConfiguration {
  const DecimatorFilter* filter;  // both have to stay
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
