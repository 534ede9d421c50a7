// Packets between the always-on processor and the system management controller (common/link/packet.h).
//
// The host connects both with the properties of "smc-control", and should do so before it requests anything else that
// needs the controller: its outputs, or the temperatures that it measures. If such a request has to wait for
// kControllerReady for more than 60 seconds, the image stops.
//
// The records of the controller's reports must have the interface number of the service "smc". It is the ID of
// "smc-control" (ServiceDescriptor::id) plus 1. Reports with another number are ignored.
#pragma once
#include "common/types.h"

enum ControllerPacket : u16 {
  kControllerKeyRequest = 32,  // payload: ControllerKeyHeader and data; answered by a ControllerAnswer
  kControllerAcknowledge = 33,

  // Reports of the controller
  kBatteryChargePathReport = 232,
  kControllerReady = 233,
  kControllerState = 236,
};

enum ControllerKeyOperation : u8 { kReadKey = 16, kWriteKey = 17 };

struct ControllerKeyHeader {
  ControllerKeyOperation operation;
  u8 unused = 0;
  u8 size;  // size of the data
  u8 unused2 = 0;
  u32 key;  // four characters
};
static_assert(sizeof(ControllerKeyHeader) == 8);

// The header of an answer. It is followed by the data that was read: up to four bytes directly, longer data after a
// gap. The answer to a write has no data. The controller has to return the number of the request's packet in
// HubPacketHeader::sequence. Otherwise, the image ignores the answer, and the request times out.
struct ControllerAnswer {
  static constexpr u32 kMaxInlineSize = 4, kPaddingSize = 4;

  u8 result;  // 0: success
  u8 unused;
  u8 size;
  u8 unused2;
};
static_assert(sizeof(ControllerAnswer) == 4);

struct ControllerAcknowledge {
  u8 kind = 17;
  u8 unused[3] = {};
  u32 text = 'okgo';
};

struct [[gnu::packed]] BatteryChargePathReport {
  u64 value, second_value;
  u8 path;  // number of the charge path, 0 to 2
};

struct [[gnu::packed]] ControllerState {
  u16 kind;
  u8 state;
};

// The addresses of the link, which the host sets with property 209 of "smc-control".
struct ControllerLinkDescriptor {
  u64 unused;
  u64 doorbell;  // address of the controller's doorbell; all addresses are physical
  u32 doorbell_value, unused2;
  u64 transmit;  // buffer for messages to the controller
  u32 transmit_size, unused3[4];
  u32 interrupt;
  u64 receive;
  u32 receive_size, unused4;
};
static_assert(sizeof(ControllerLinkDescriptor) == 72);

enum SmcControlProperty : u32 {
  kControllerEnable = 208,  // value: u8
  // value: ControllerLinkDescriptor. The host can set it only once until it loads the image again, so a restarted
  // driver has to keep using the same buffers.
  kControllerLink = 209,
  kSmcOutputPinSetting = 210,  // value: SmcOutputPinSetting
};
struct SmcOutputPinSetting {
  u32 value;  // see HMX_board_smc_gpio_write()
  // `output`: number of the output, 0 or 1. Output 0 drives the amplifier's reset pin: after the host has switched it
  // off, the motor stays still, although requests to play taps succeed.
  u16 output, unused;
};
