// The keys of the management controller for the lines of the built-in panel, and the values that it expects
#pragma once
#include "display/panel/supplies.h"

constexpr SwitchedLine kPanelReset{'gP0c', 0xFFFF'0024, 0x0300'0001};
constexpr SwitchedLine kPanelClock{'gP08', 0x0300'0004, 0x0300'0001};
constexpr SwitchedLine kPanelVdd{'rBK2', 0x0501'0001, 0x0501'0000};
// Always on, because others need it as well.
constexpr SwitchedLine kPanelDvdd{'rBK3', 0x0502'0001, 0x0502'0001};
constexpr SwitchedLine kPanelVci{'rLD5', 1, 0};
