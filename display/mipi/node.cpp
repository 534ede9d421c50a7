// The controller of the built-in panel, with the known data of the panel and its link
#include "chip/display.h"
#include "display/dsi/built_in_settings.h"
#include "display/mipi/controller.h"
#include "display/panel/built_in_supplies.h"
#include "kit/services/driver.h"

namespace {
constinit VelkoPYXSynopsysMIPIDSIController mipi_controller;

constexpr auto kLarge = to_data(kLargePanel), kSmall = to_data(kSmallPanel);
constexpr auto kLink = to_data(kPanelLink);
constexpr auto kPhy = to_data(kPanelPhy);
constexpr auto kReset = to_data(kPanelReset), kClock = to_data(kPanelClock), kVdd = to_data(kPanelVdd),
               kDvdd = to_data(kPanelDvdd), kVci = to_data(kPanelVci);
constexpr auto kOpen = to_data(PanelRegister{0xB0, chip::kPanelUnlock}),
               kClose = to_data(PanelRegister{0xB0, chip::kPanelLock});

constexpr DataWord kYes(1u), kNo(0u);
// "NAME-ID-lut" contains the number of a panel's variant, for the panel's name and hexadecimal ID from the loader.
// Keys with this number at their end replace the usual ones for the variant.
constexpr DataWord kLargeVariant(1u), kFirstBuild(1u);
constexpr Property kProperties[] = {{"display-timing", kSmall},
                                    {"display-timing-1", kLarge},
                                    {"mipi-config", kLink},
                                    {"phy-settings", kPhy},
                                    {"apply-phy-settings", kYes},
                                    {"DispTargetWx72-2a-lut", kLargeVariant},
                                    {"mipi-swmpr", kYes},
                                    {"mipi-support-lpm", kNo},
                                    {"supports-partial-display", kNo},
                                    {"reset-gpio", kReset},
                                    {"refclk-gpio", kClock},
                                    {"vdd-power", kVdd},
                                    {"dvdd-power", kDvdd},
                                    {"vci-power", kVci},
                                    {"vdd-to-vci-delay", DataWord(1500u)},
                                    {"vci-to-dvdd-delay", DataWord(54000u)},
                                    {"power-to-reset-delay", DataWord(1500u)},
                                    {"sleepout-to-displayon-delay", DataWord(53u)},
                                    {"sleepin-to-reset-delay", DataWord(90u)},
                                    {"host-pwrdn-offset", DataWord(504u)},
                                    {"mcs-lock-sequence", kClose},
                                    {"mcs-unlock-sequence", kOpen},
                                    {"target-need-dbvvp", kYes},
                                    {"target-need-extend-id", kYes},
                                    {"target-require-1hzdtx-wa", kYes},
                                    {"target-1hzdtx-build-id", kFirstBuild},
                                    {"sac-enable", kYes}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord mipi_controller_driver = static_service(
    mipi_controller, Node::mipi_controller, "pyxav-controller-mipi", Node::mipi_root_nub, kProperties);
