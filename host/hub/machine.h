// The always-on image on its chip, with the part of the image that runs in the system's DRAM, and the driver of its
// host. The machine is ready when the image's services are available.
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

  void restart();  // loads the complete image again, including the part in DRAM

  soc::HubBoard board;
  const Buffer overlay_code, overlay_data;  // the image's parts in DRAM; empty if it has none
  HubDriver driver{session};
  PackedLog log{session};                        // the log that the image's services write
  SystemController controller{session, driver};  // does not respond before it is connected

 private:
  Buffer load_segment_into_dram(std::string_view segment, u32 patch);
  void copy_segment(const Buffer& memory, const Image::Segment& segment);
};

}  // namespace host
