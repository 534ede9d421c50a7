// The device behind the second sensing coprocessor of the first generation: stores the reports that the host sets, and
// returns them.
#pragma once
#include <map>
#include <vector>

#include "host/sense/second_coprocessor.h"

namespace host {

class BridgedDevice {
 public:
  explicit BridgedDevice(SecondCoprocessor& coprocessor);

  // The content of the device's reports, by report number.
  std::map<u8, std::vector<u8>> reports = {{0x05, {1, 2, 3}}, {0xA0, std::vector<u8>(40)}};
  std::map<u16, std::vector<u8>> calibrations;

 private:
  void handle_request(u8 opcode, SecondCoprocessor::Payload payload);
  void answer_request(u8 report, SecondCoprocessor::Payload message);
  void store_calibration(u8 opcode, SecondCoprocessor::Payload payload);

  SecondCoprocessor& coprocessor_;
};

}  // namespace host
