// The platform expert for this chip, with data about the possible panels
#include "display/expert/platform_expert.h"
#include "display/platform/devices.h"
#include "kit/services/driver.h"

class PYXExpertZ7740 : public PYXExpert {
  KIT_CLASS(PYXExpertZ7740, PYXExpert);

 public:
  constexpr PYXExpertZ7740() = default;

 protected:
  KSQ_dev_handle* interrupt_routing_registers(u32 pipe) override {
    return pipe == 0 ? &comms_window : nullptr;
  }
};

namespace {
constinit PYXExpertZ7740 chip_expert;

constexpr Property kVideoClockProperties[] = {{"pipe-idx", 0},
                                              {"vid-clk-freq", 24'000'000},
                                              {"vid-clk-div", 2},
                                              {"vid-ref-source", 7},
                                              {"vid-flags", 0}};
constexpr Property kTimingProperties[] = {{"vid-clk-config", kVideoClockProperties}};
constexpr Property kLinkProperties[] = {{"timing", kTimingProperties}};

// The rates of the panel's link. The host selects one that does not disturb the radios.
struct LinkRate {
  constexpr LinkRate(u32 n, u32 m)
      : row{{"frequency", kQuarterReferenceFrequency * m / (n + 1)},
            {"sacDivisor", 8},
            {"noiseWidth", 1'500'000},
            {"pllN", n},
            {"pllM", m},
            {"pllP", 0}} {}
  static constexpr u64 kQuarterReferenceFrequency = 6'000'000;
  Property row[6];
};
constexpr LinkRate kRates[] = {{2, 451}, {4, 756}, {2, 452}, {0, 151}, {2, 455}, {0, 152}};
constexpr Property kLinkRateProperties[] = {{"", kRates[0].row}, {"", kRates[1].row}, {"", kRates[2].row},
                                            {"", kRates[3].row}, {"", kRates[4].row}, {"", kRates[5].row}};
constexpr Property kModeTables[] = {
    {"", PropertyList{kLinkRateProperties}}};  // one table for each video mode

constexpr Property kPanelProperties[] = {{"vid-link-data", kLinkProperties},
                                         {"agile-clocking-data", PropertyList{kModeTables}}};
constexpr Property kDisplayTargets[] = {{"DispTargetWx72", SerializedTable{kPanelProperties}},
                                        {"DispTargetWx71", SerializedTable{kPanelProperties}}};

constexpr Property kExpertProperties[] = {{"support-power-manage", NumberAsData(u8{1})},
                                          {"s2r-threshold", NumberAsData(1000u)},
                                          {"pg-threshold", NumberAsData(100u)},
                                          {"DisplayTargets", kDisplayTargets},
                                          {"register_local_power", true},
                                          {"register_remote_power", true},
                                          {"power_enable", false},
                                          {"remote_power_msg_mask", 0x101},
                                          {"power_state_msg_mask", 0x121}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord pyx_expert_driver = make_static_driver(
    chip_expert, ServiceId::platform_expert, "pyxexpert-service", ServiceId::root, kExpertProperties);
