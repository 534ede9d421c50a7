#include "host/gpu/machine.h"

#include "host/text.h"
#include "soc/gpu/map.h"

namespace host {
namespace {
constexpr u32 kMessages = 32;
constexpr u64 kSharedTableSize = 0x8000, kStateAreaSize = 0xC000;

soc::ChipOptions gpu_chip() {
  return {.wrapper = soc::map::kGpuWrapper,
          .control_block = soc::map::kGpuControlBlock,
          .links = {},
          .windows = {}};
}

std::string describe_message(bool from_host, u64 word) {
  const GpuInitMessage message{word};
  const bool is_known = from_host && message.type == GpuInitMessage::kInitData;
  return is_known ? print("initialisation data at %#lx", +message.address) : print("%#lx", word);
}
}  // namespace

GpuMachine::GpuMachine(std::string_view image, const MachineOptions& options)
    : Machine(image, options, gpu_chip()),
      next_address(kGpuWindowsEnd),
      init_data(session.memory.allocate(kGpuPageSize)),
      list_(session.memory.allocate(kGpuPageSize)) {
  auto& data = init_data.at<GpuInitData>();
  data.memory_list = list_.address;
  shared_table = share(kSharedTableSize);
  state_area = share(kStateAreaSize);
  map_requests = share(kGpuPageSize);
  data.shared_table = shared_table.firmware_address;
  data.state_area = state_area.firmware_address;
  data.map_requests = map_requests.firmware_address;
  state_area.at<u32>(kGpuStateStarted) = kNothingSaid;
  session.languages[kMessages] = {"gfx_msgs", describe_message};
  session.management.on_up = [this] { send_init_data(); };
  session.is_up = [this] { return session.management.is_up() && started() != kNothingSaid; };
}

GpuMachine::Shared GpuMachine::share(u64 size, bool cacheable) {
  const Shared memory{session.memory.allocate(size), next_address};
  const u64 pages = memory.bytes.size() / kGpuPageSize;
  const u64 number = init_data.at<GpuInitData>().memory_count++;
  list_.at<GpuMemory>(number * sizeof(GpuMemory)) = {.address = next_address,
                                                     .physical_page = static_cast<u32>(memory.address >> 12),
                                                     .pages = static_cast<u16>(pages),
                                                     .flags = cacheable ? GpuMemory::kCacheable : u16{0}};
  next_address += pages * kGpuPageSize;
  return memory;
}

void GpuMachine::send_init_data() {
  if (started() != kNothingSaid) return;  // back from a sleep
  GpuInitMessage message;
  message.type = GpuInitMessage::kInitData;
  message.address = init_data.address;
  session.mailbox[kMessages].send(message.word);
}

}  // namespace host
