// Exchanges messages with the device behind the second sensing coprocessor. Each message is answered before the next
// one is sent. A missing answer stops the image.
#pragma once
#include "sense/coprocessor/bridge/protocol.h"

bool wqn_bridge_start();  // starts the link to the bridged device; false: there is no such device

void wqn_comm_send(u32 opcode, const void* payload, u32 length);
void wqn_hid_forward(u8 report, u8* message);  // `message` is replaced by the device's answer

// Reads or writes a calibration of the bridged device. Returns the device's answer: the status and, after a read, the
// calibration.
constexpr u32 kMaxCalibrationSize = sizeof(wqn_cal_msg::data);
wqn_cal_msg exchange_calibration(BridgeMessage direction, u16 selector, const void* data, u32 length);

bool wqn_has_failed();  // returns whether the bridged device has failed
void wqn_stats_reset();
void wqn_peer_stats_clear();
void clear_exchange_statistics();

struct BridgeCounters {
  u32 failed_reports, detent_commands, failed_detent_commands;
};
extern BridgeCounters bridge_counters;
