#include "host/sense/bridged_device.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "sense/coprocessor/bridge/protocol.h"
#include "sense/platform/interfaces/hid_message.h"

namespace host {

BridgedDevice::BridgedDevice(SecondCoprocessor& coprocessor) : coprocessor_(coprocessor) {
  coprocessor.on_device_message = [this](u8 opcode, SecondCoprocessor::Payload payload) {
    handle_request(opcode, payload);
  };
}

void BridgedDevice::handle_request(u8 opcode, SecondCoprocessor::Payload payload) {
  constexpr std::array<std::byte, 28> kStatistics{std::byte{1}};
  constexpr std::array kWorks{std::byte{0}};
  switch (opcode) {
    case kStateQuery: coprocessor_.send(kCoprocessorDevice, opcode, kWorks); break;
    case kPeerStatistics:
    case kBridgeStatistics: coprocessor_.send(kCoprocessorDevice, opcode, kStatistics); break;
    case kReadCalibration:
    case kWriteCalibration: store_calibration(opcode, payload); break;
    default: answer_request(opcode, payload); break;
  }
}

void BridgedDevice::answer_request(u8 report, SecondCoprocessor::Payload request) {
  std::array<u8, kForwardedMessageSize> message;
  if (request.size() != message.size())
    throw std::runtime_error("a forwarded request has " + std::to_string(request.size()) +
                             " bytes instead of " + std::to_string(message.size()));
  std::memcpy(message.data(), request.data(), request.size());
  const HidHeader header = hid_header(message);
  const auto data = std::span(message).subspan(sizeof header + 1);
  const auto found = reports.find(report);
  if (found == reports.end()) {
    finish_answer(message, header, IoStatus::unsupported);
  } else if (header.type == kHidSet) {
    found->second.assign(data.begin(), data.begin() + header.length - 1);
    finish_answer(message, header, IoStatus::ok);
  } else {
    std::ranges::copy(found->second, data.begin());
    finish_answer(message, header, IoStatus::ok, 1 + static_cast<u32>(found->second.size()));
  }
  coprocessor_.send(kCoprocessorDevice, report, std::as_bytes(std::span(message)));
}

void BridgedDevice::store_calibration(u8 opcode, SecondCoprocessor::Payload payload) {
  wqn_cal_msg message;
  std::memcpy(&message, payload.data(), sizeof message);
  std::vector<u8>& stored = calibrations[message.selector];
  if (opcode == kWriteCalibration) stored.assign(message.data, message.data + message.length);
  message.length = static_cast<u32>(stored.size());
  std::ranges::copy(stored, message.data);
  coprocessor_.send(kCoprocessorDevice, opcode, std::as_bytes(std::span(&message, 1)));
}

}  // namespace host
