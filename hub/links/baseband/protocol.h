// Frames between the always-on processor and the cellular baseband on their UART. A frame consists of a header, a
// payload, and a CRC (common/crc16.h, initial value 0xFFFF) of header and payload.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] BasebandFrameHeader {
  static constexpr char kSync[] = {'O', 'C', 'P'};
  static constexpr u32 kCrcSize = 2;

  char sync[3] = {'O', 'C', 'P'};
  u8 type = 0;
  u16 length = 0;  // length of the whole frame
  u8 flags = 0;    // bit 0: the sender's link may sleep soon after this frame
  u8 sequence = 0;
};
static_assert(sizeof(BasebandFrameHeader) == 8);

enum BasebandFrameType : u8 {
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

// The host's side: properties and commands of the service "baseband", in addition to those of all services.
enum BasebandProperty : u32 {
  kBasebandChannelData = 65,
  kBasebandBaudRate = 66,
  kBasebandStatistics = 208,         // BasebandStatistics (statistics.h); any value clears the counters
  kBasebandQuiesced = 209,           // ignored if a line shows whether the baseband is on
  kBasebandWakeCommandPrefix = 210,  // up to 32 bytes that each wake command contains
  // Number of further attempts to wake a silent baseband. There is no pause between them.
  kBasebandWakeRetries = 212,
  // Time in microseconds that the baseband has to answer a link command. Later answers wake the link again and again,
  // so the host must choose a longer time for a slower baseband. If the baseband is silent, the UART stays powered and
  // all packets wait for this time. The commands alone need 150 microseconds. With less, the link never wakes, and many
  // retries keep the core so busy that the motion algorithms stop until the retries end or the host sets a longer time.
  kBasebandWakeTimeout = 213,
  kBasebandGyroscopeCoexistence = 214,
};

enum BasebandServiceCommand : u32 {
  kProbeBaseband = 0,  // payload: data for a kBasebandProbe
  kBasebandNoOperation = 29,
  // Payload: u8 type of the frame, data. Only two packets can wait to be sent; further ones are refused with
  // IoStatus::busy.
  kSendToBaseband = 32,
  kGetProbeAnswer = 33,  // returns up to 16 bytes of the last kBasebandProbeAnswer, once
};
