#include "host/gpu/machine.h"

#include <stdexcept>

#include "chip/gpu.h"
#include "host/machines.h"
#include "host/text.h"

namespace host {
namespace {
// Offsets of the ring for map requests and of the ring's entries. They follow the GpuMemoryMapRequests record in the
// same pages.
constexpr u64 kMapRequestRingOffset = 0x100, kMapRequestEntriesOffset = 0x200;

soc::ChipOptions gpu_chip_options() {
  return {.wrapper = chip::kGpuWrapperAddress,
          .control_block = chip::kGpuControlBlockAddress,
          .links = {},
          .windows = {}};
}

std::string describe_message(bool from_host, u64 word) {
  if (word == kGpuRingsChanged) return "there is something in the rings";
  const GpuInitMessage message{word};
  const bool is_known = from_host && message.type == GpuInitMessage::kInitData;
  return is_known ? print("initialisation data at %#lx", +message.address) : print("%#lx", word);
}

std::string describe_doorbell(bool, u64 word) {
  const GpuDoorbell bell{word};
  constexpr const char* kNames[] = {"vertex", "pixel", "compute", "no"};
  switch (bell.type) {
    case GpuDoorbell::kWork:
      if (bell.level == kGpuPriorityLevelCount) return "commands for the firmware itself";
      return print("%s work of level %lu", kNames[bell.data_master], +bell.level);
    case GpuDoorbell::kMapMemory: return "the shared memory has changed";
    case GpuDoorbell::kRecover: return print("requests recovery %lu", +bell.token);
    default: return print("%#lx", word);
  }
}
}  // namespace

extern const MachineFactory gpu_machine = {
    "gpufw", [](std::string_view image, const MachineOptions& options) -> std::unique_ptr<Machine> {
      reject_unsupported_options(options);
      auto machine = std::make_unique<GpuMachine>(image, options);
      machine->enable_power_control();
      return machine;
    }};

GpuMachine::GpuMachine(std::string_view image, const MachineOptions& options)
    : Machine(image, options, gpu_chip_options()),
      next_address(kGpuMemoryWindowsEnd),
      init_data(session.memory.allocate(kGpuPageSize)),
      memory_list(session.memory.allocate(kGpuPageSize)),
      shared_table(allocate_shared_buffer(sizeof(GpuSharedTable))),
      state_area(allocate_shared_buffer(sizeof(GpuStateArea))),
      map_requests(allocate_shared_buffer(sizeof(GpuMemoryMapRequests))),
      pool([this](u64 size) {
        const SharedBuffer memory = allocate_shared_buffer(size, shares_cacheable_memory);
        return SharedMemoryPool::Range{memory.bytes, memory.firmware_address};
      }),
      configuration(pool.add<GpuConfiguration>()),
      gpu(chip),
      power_controller(gpu),
      driver(session, pool, shared_table.at<GpuSharedTable>(), state_area.at<GpuStateArea>()),
      recoveries(session, driver, map_requests.at<GpuMemoryMapRequests>()) {
  auto& data = init_data.at<GpuInitData>();
  data.shared_table = {shared_table.firmware_address};
  data.state_area = {state_area.firmware_address};
  data.map_requests = {map_requests.firmware_address};
  data.memory_list = memory_list.address;
  GpuAddressSpace::fill_init_data(data);
  map_requests.at<GpuMemoryMapRequests>() = {
      .ring = {map_requests.firmware_address + kMapRequestRingOffset},
      .entries = {map_requests.firmware_address + kMapRequestEntriesOffset}};
  state_area.at<GpuStateArea>().has_started = kNoStatus;
  driver.on_recovery = [this](const GpuRecoveryReport&) { recoveries.schedule_answer(); };
  map_hardware();
  gpu.buffers.memory = [this](u64 gpu_address) -> u32& { return driver.addresses.at(gpu_address); };
  chip.on_power_down = [this] { power_controller.clear(); };
  session.protocols[kGpuMessageEndpointId] = {"gfx_msgs", describe_message};
  session.protocols[kGpuDoorbellEndpointId] = {"gfx_ints", describe_doorbell};
  session.management.on_up = [this] { send_init_data(); };
  session.is_up = [this] { return session.management.is_up() && started() == 1; };
}

GpuMachine::~GpuMachine() = default;

GpuMachine::SharedBuffer GpuMachine::allocate_shared_buffer(u64 size, bool cacheable) {
  const SharedBuffer memory{session.memory.allocate(size), next_address};
  const u64 pages = memory.bytes.size() / kGpuPageSize;
  send_memory_description({.address = next_address,
                           .physical_page = static_cast<u32>(memory.address >> 12),
                           .pages = static_cast<u16>(pages),
                           .flags = static_cast<u16>(GpuMemoryMapping::kMappedFlag |
                                                     (cacheable ? GpuMemoryMapping::kCacheableFlag : 0))});
  next_address += pages * kGpuPageSize;
  return memory;
}

void GpuMachine::send_memory_description(const GpuMemoryMapping& memory) {
  if (!has_list_) {
    memory_list.at<GpuMemoryMapping>(init_data.at<GpuInitData>().memory_count++ * sizeof memory) = memory;
    return;
  }
  auto& ring = map_requests.at<GpuMemoryMapRing>(kMapRequestRingOffset);
  const u32 next = (ring.write + 1) % kGpuMemoryMapRingEntryCount;
  if (!session.run_until([&] { return next != ring.read; }))
    throw std::runtime_error("the firmware does not read the ring for memory, which is full");
  map_requests.at<GpuMemoryMapping>(kMapRequestEntriesOffset + ring.write * sizeof memory) = memory;
  ring.write = next;
  GpuDoorbell bell;
  bell.type = GpuDoorbell::kMapMemory;
  session.mailbox[kGpuDoorbellEndpointId].send(bell.word);
}

void GpuMachine::map_hardware() {
  configuration->windows[kGpuWindow] = {
      .physical = chip::kGpuAddress, .size = chip::kGpuRegistersSize, .is_written = 1};
  for (u32 d = 0; d < kDataMasterCount; ++d) configuration->instances[d] = (1 << kGpuInstanceCounts[d]) - 1;
  shared_table.at<GpuSharedTable>().configuration = configuration;
  chip.core.add_device(chip::kGpuAddress, chip::kGpuRegistersSize, gpu);
  for (const GpuRegisterWindowIndex index :
       {kPowerControllerWindow, kInterruptAcknowledgeWindow, kThermalWindow, kBufferManagerWindow,
        kMemoryControlWindow, kInterruptCauseWindow}) {
    const u64 address = chip::kGpuPeripheralsAddress + index * chip::kGpuPeripheralSize;
    configuration->windows[index] = {.physical = address, .size = chip::kGpuPeripheralSize, .is_written = 1};
    soc::RegisterStorage* block = &neighbours[index];
    if (index == kPowerControllerWindow) block = &power_controller;
    if (index == kBufferManagerWindow) block = &gpu.buffers;
    chip.core.add_device(address, chip::kGpuPeripheralSize, *block);
  }
}

void GpuMachine::send_init_data() {
  if (has_list_) return;  // the image was only asleep, and still has this data
  has_list_ = true;
  if (session.on_statement) state_area.at<GpuStateArea>().settings.event_classes = ~0u;  // for the transcript
  GpuInitMessage message;
  message.type = GpuInitMessage::kInitData;
  message.address = init_data.address;
  session.mailbox[kGpuMessageEndpointId].send(message.word);
}

}  // namespace host
