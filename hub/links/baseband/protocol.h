// Frames between the always-on processor and the cellular baseband on their UART. A frame consists of a header, a
// payload, and a CRC (common/crc16.h, initial value 0xFFFF) of header and payload.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] BasebandFrame {
  static constexpr char kSync[] = {'O', 'C', 'P'};
  static constexpr u32 kCrcSize = 2;

  char sync[3] = {'O', 'C', 'P'};
  u8 type = 0;
  u16 length = 0;  // length of the whole frame
  u8 flags = 0;    // bit 0: the sender's link may sleep soon after this frame
  u8 sequence = 0;
};
static_assert(sizeof(BasebandFrame) == 8);

enum BasebandType : u8 {
  kBasebandProbe = 0,  // the receiver answers with the inverted bytes
  kBasebandMotion = 32,
  kBasebandProbeAnswer = 128,
  kBasebandMotionAnswer = 160,
  kBasebandReport = 196,
  kBasebandDiagnostics = 226,
  // The first byte is a BasebandCommand; the receiver answers with the same command.
  kBasebandLinkCommand = 227,
  kBasebandCoexistence = 228,
};
enum class BasebandCommand : u8 { wake = 0, sleep = 1, none = 4 };
