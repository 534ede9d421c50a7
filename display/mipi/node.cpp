// The controller of the built-in panel, with the known data of the panel and its link
#include "chip/display.h"
#include "display/dsi/built_in_settings.h"
#include "display/mipi/controller.h"
#include "display/panel/built_in_supplies.h"
#include "kit/services/driver.h"

namespace {
constinit VelkoPYXSynopsysMIPIDSIController mipi_controller;

constexpr auto kLargePanelTimingData = to_zlk_data(kLargePanelTiming),
               kSmallPanelTimingData = to_zlk_data(kSmallPanelTiming);
constexpr auto kPanelLinkSettingsData = to_zlk_data(kPanelLinkSettings);
constexpr auto kPanelPhySettingsData = to_zlk_data(kPanelPhySettings);
constexpr auto kResetPinData = to_zlk_data(kPanelReset), kClockPinData = to_zlk_data(kPanelClock),
               kVddSwitchData = to_zlk_data(kPanelVdd), kDvddSwitchData = to_zlk_data(kPanelDvdd),
               kVciSwitchData = to_zlk_data(kPanelVci);
constexpr auto kUnlockCommandData = to_zlk_data(PanelRegister{0xB0, chip::kPanelUnlockKey}),
               kLockCommandData = to_zlk_data(PanelRegister{0xB0, chip::kPanelLockKey});

constexpr NumberAsData kBooleanTrue(1u), kBooleanFalse(0u);
// "NAME-ID-lut" contains the number of a panel's variant, for the panel's name and hexadecimal ID from the loader.
// Keys with this number at their end replace the usual ones for the variant.
constexpr NumberAsData kLargePanelVariant(1u), kFirstBuildVariant(1u);
constexpr Property kPanelNodeProperties[] = {{"display-timing", kSmallPanelTimingData},
                                             {"display-timing-1", kLargePanelTimingData},
                                             {"mipi-config", kPanelLinkSettingsData},
                                             {"phy-settings", kPanelPhySettingsData},
                                             {"apply-phy-settings", kBooleanTrue},
                                             {"DispTargetWx72-2a-lut", kLargePanelVariant},
                                             {"mipi-swmpr", kBooleanTrue},
                                             {"mipi-support-lpm", kBooleanFalse},
                                             {"supports-partial-display", kBooleanFalse},
                                             {"reset-gpio", kResetPinData},
                                             {"refclk-gpio", kClockPinData},
                                             {"vdd-power", kVddSwitchData},
                                             {"dvdd-power", kDvddSwitchData},
                                             {"vci-power", kVciSwitchData},
                                             {"vdd-to-vci-delay", NumberAsData(1500u)},
                                             {"vci-to-dvdd-delay", NumberAsData(54000u)},
                                             {"power-to-reset-delay", NumberAsData(1500u)},
                                             {"sleepout-to-displayon-delay", NumberAsData(53u)},
                                             {"sleepin-to-reset-delay", NumberAsData(90u)},
                                             {"host-pwrdn-offset", NumberAsData(504u)},
                                             {"mcs-lock-sequence", kLockCommandData},
                                             {"mcs-unlock-sequence", kUnlockCommandData},
                                             {"target-need-dbvvp", kBooleanTrue},
                                             {"target-need-extend-id", kBooleanTrue},
                                             {"target-require-1hzdtx-wa", kBooleanTrue},
                                             {"target-1hzdtx-build-id", kFirstBuildVariant},
                                             {"sac-enable", kBooleanTrue}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord mipi_controller_driver =
    make_static_driver(mipi_controller, ServiceId::mipi_controller, "pyxav-controller-mipi",
                       ServiceId::mipi_root_nub, kPanelNodeProperties);
