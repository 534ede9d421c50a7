// Communication between the always-on processor and the Bluetooth controller: messages through their mailbox, and
// records in a few registers, one at a time in each direction.
//
// The link is off until the host switches it on (kEnableBluetoothLinkCommandCode). Then the controller starts it:
// it sends PELMO_BEV_START, and after the answer PELMO_BEV_TRANSPORT_READY. Each is answered with the same command. The
// controller may start the link again at any time. While the link is off, messages get no answer.
#pragma once
#include "common/fields.h"

enum BluetoothCommand : u32 {
  PELMO_BEV_START = 1,  // value: kBluetoothLinkVersion; the image stops if the controller sends another value
  PELMO_BEV_TRANSPORT_READY = 2,
  kBluetoothRecordAvailable = 3,  // value: sequence number
  kBluetoothAcknowledge = 4,      // value: sequence number
  kBluetoothLoopback = 5,         // value: whether received records are sent back
};
constexpr u32 kBluetoothLinkVersion = 2;

union BluetoothMailboxWord {
  u64 word = 0;
  Field64<48, 55> command;
  Field64<0, 15> value;
};
constexpr BluetoothMailboxWord bluetooth_word(BluetoothCommand command, u64 value) {
  return {.word = u64{command} << 48 | value};
}

// A record with its header must also fit into the registers: 56 bytes from the controller, 24 bytes to it. The image
// stops if the controller announces a longer record.
struct BluetoothRecordHeader {
  static constexpr u32 kMaxPayloadSize = 60;

  u8 type, size, sequence, unused;
};

// Type of the answer to a record in loopback mode. The answer contains the record's header and the CRC of its payload.
constexpr u8 kLoopbackRecordType = 9;

// Command of "bev-pelmo-bt-control"; payload: u8, whether the link is on.
constexpr u32 kEnableBluetoothLinkCommandCode = 32;
