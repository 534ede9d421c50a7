#include "host/sense/bridged_device.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "sense/coprocessor/bridge/protocol.h"
#include "sense/platform/interfaces/hid_message.h"

namespace host {

BridgedDevice::BridgedDevice(SecondCoprocessor& coprocessor) : coprocessor_(coprocessor) {
  coprocessor.on_device_message = [this](u8 opcode, SecondCoprocessor::Payload payload) {
    take(opcode, payload);
  };
}

void BridgedDevice::take(u8 opcode, SecondCoprocessor::Payload payload) {
  constexpr std::array<std::byte, 28> kStatistics{std::byte{1}};
  constexpr std::array kWorks{std::byte{0}};
  switch (opcode) {
    case kStateQuery: return coprocessor_.send(kCoprocessorDevice, opcode, kWorks);
    case kPeerStatistics:
    case kBridgeStatistics: return coprocessor_.send(kCoprocessorDevice, opcode, kStatistics);
    case kReadCalibration:
    case kWriteCalibration: return keep_calibration(opcode, payload);
    default: return answer_request(opcode, payload);
  }
}

void BridgedDevice::answer_request(u8 report, SecondCoprocessor::Payload asked) {
  std::array<u8, kForwardedMessage> message;
  if (asked.size() != message.size())
    throw std::runtime_error("a forwarded request has " + std::to_string(asked.size()) +
                             " bytes instead of " + std::to_string(message.size()));
  std::memcpy(message.data(), asked.data(), asked.size());
  const HidHeader header = hid_header(message);
  const auto data = std::span(message).subspan(sizeof header + 1);
  const auto known = reports.find(report);
  if (known == reports.end()) {
    finish_answer(message, header, IoStatus::unsupported);
  } else if (header.type == kHidSet) {
    known->second.assign(data.begin(), data.begin() + header.length - 1);
    finish_answer(message, header, IoStatus::ok);
  } else {
    std::ranges::copy(known->second, data.begin());
    finish_answer(message, header, IoStatus::ok, 1 + static_cast<u32>(known->second.size()));
  }
  coprocessor_.send(kCoprocessorDevice, report, std::as_bytes(std::span(message)));
}

void BridgedDevice::keep_calibration(u8 opcode, SecondCoprocessor::Payload payload) {
  wqn_cal_msg message;
  std::memcpy(&message, payload.data(), sizeof message);
  std::vector<u8>& kept = calibrations[message.selector];
  if (opcode == kWriteCalibration) kept.assign(message.data, message.data + message.length);
  message.length = static_cast<u32>(kept.size());
  std::ranges::copy(kept, message.data);
  coprocessor_.send(kCoprocessorDevice, opcode, std::as_bytes(std::span(&message, 1)));
}

}  // namespace host
