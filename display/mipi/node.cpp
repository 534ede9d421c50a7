// The controller of the built-in panel, with the known data of the panel and its link
#include "chip/display.h"
#include "display/dsi/built_in_settings.h"
#include "display/mipi/controller.h"
#include "display/panel/built_in_supplies.h"
#include "kit/services/driver.h"

namespace {
constinit VelkoPYXSynopsysMIPIDSIController mipi_controller;

constexpr auto kLargeTimingData = to_data(kLargePanelTiming), kSmallTimingData = to_data(kSmallPanelTiming);
constexpr auto kLinkData = to_data(kPanelLinkSettings);
constexpr auto kPhyData = to_data(kPanelPhySettings);
constexpr auto kResetLineData = to_data(kPanelReset), kClockLineData = to_data(kPanelClock),
               kVddLineData = to_data(kPanelVdd), kDvddLineData = to_data(kPanelDvdd),
               kVciLineData = to_data(kPanelVci);
constexpr auto kUnlockData = to_data(PanelRegister{0xB0, chip::kPanelUnlockKey}),
               kLockData = to_data(PanelRegister{0xB0, chip::kPanelLockKey});

constexpr DataWord kTrueWord(1u), kFalseWord(0u);
// "NAME-ID-lut" contains the number of a panel's variant, for the panel's name and hexadecimal ID from the loader.
// Keys with this number at their end replace the usual ones for the variant.
constexpr DataWord kLargePanelVariant(1u), kFirstBuildVariant(1u);
constexpr Property kProperties[] = {{"display-timing", kSmallTimingData},
                                    {"display-timing-1", kLargeTimingData},
                                    {"mipi-config", kLinkData},
                                    {"phy-settings", kPhyData},
                                    {"apply-phy-settings", kTrueWord},
                                    {"DispTargetWx72-2a-lut", kLargePanelVariant},
                                    {"mipi-swmpr", kTrueWord},
                                    {"mipi-support-lpm", kFalseWord},
                                    {"supports-partial-display", kFalseWord},
                                    {"reset-gpio", kResetLineData},
                                    {"refclk-gpio", kClockLineData},
                                    {"vdd-power", kVddLineData},
                                    {"dvdd-power", kDvddLineData},
                                    {"vci-power", kVciLineData},
                                    {"vdd-to-vci-delay", DataWord(1500u)},
                                    {"vci-to-dvdd-delay", DataWord(54000u)},
                                    {"power-to-reset-delay", DataWord(1500u)},
                                    {"sleepout-to-displayon-delay", DataWord(53u)},
                                    {"sleepin-to-reset-delay", DataWord(90u)},
                                    {"host-pwrdn-offset", DataWord(504u)},
                                    {"mcs-lock-sequence", kLockData},
                                    {"mcs-unlock-sequence", kUnlockData},
                                    {"target-need-dbvvp", kTrueWord},
                                    {"target-need-extend-id", kTrueWord},
                                    {"target-require-1hzdtx-wa", kTrueWord},
                                    {"target-1hzdtx-build-id", kFirstBuildVariant},
                                    {"sac-enable", kTrueWord}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord mipi_controller_driver =
    make_static_driver(mipi_controller, ServiceId::mipi_controller, "pyxav-controller-mipi",
                       ServiceId::mipi_root_nub, kProperties);
