// Commands for the panel: those of the display command set, and registers of its manufacturer.
#pragma once
#include "common/types.h"

enum PanelPacket : u8 {
  kPanelCommand = 0x05,
  kPanelShortWriteWithByte = 0x15,
  kPanelRead = 0x14,
  kPanelSetMaxAnswerSize = 0x37,
  kPanelGenericLongWrite = 0x29,
  kPanelLongWrite = 0x39,
};

enum PanelCommand : u8 {
  kPanelEnterSleep = 0x10,
  kPanelExitSleep = 0x11,
  kPanelDisplayOff = 0x28,
  kPanelDisplayOn = 0x29,
  kPanelSetColumnAddress = 0x2A,
  kPanelSetPageAddress = 0x2B,
  kPanelBrightness = 0x51,
  kPanelBrightnessControl = 0x53,
  kPanelSelfRefresh = 0x7D,
  kPanelIdentity = 0xB1,
  kPanelLowVoltage = 0xC4,
  kPanelMiddleVoltage = 0xC5,
  kPanelHifa = 0xD6,
  kReadExtendedPanelId = 0xE0,
  kPanelGlassSerial = 0xE4,
  kPanelSupplyVoltage = 0xE5,
  kPanelRefreshTiming = 0xE7,
};
