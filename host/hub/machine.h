// The always-on image on its chip, with the part of it that runs from the system's DRAM, and its host's driver.
// It is up when its services are there.
#pragma once
#include "host/hub/driver.h"
#include "host/hub/packed_log.h"
#include "host/hub/system_controller.h"
#include "host/machine.h"
#include "soc/hub/board.h"

namespace host {

class HubMachine : public Machine {
 public:
  explicit HubMachine(std::string_view image = "hubfw", const MachineOptions& options = {},
                      const soc::HubBoardOptions& board_options = {});
  ~HubMachine() override;

  void restart();  // with a fresh image, also in the system's DRAM

  soc::HubBoard board;
  const Buffer overlay_code, overlay_data;  // empty if the image has none
  HubDriver driver{session};
  PackedLog log{session};                        // of the services
  SystemController controller{session, driver};  // silent until it is connected

 private:
  Buffer place(std::string_view segment, u32 patch);
  void fill(const Buffer& memory, const Image::Segment& segment);
};

}  // namespace host
