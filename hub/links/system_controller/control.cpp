// Service "smc-control": lets the host connect the image to the system management controller.
#include <algorithm>
#include <memory>

#include "hub/framework/board/smc_outputs.h"
#include "hub/framework/devices.h"
#include "hub/framework/endpoints/peer_buffer.h"
#include "hub/framework/endpoints/table.h"
#include "hub/framework/log.h"
#include "hub/framework/services/table.h"
#include "hub/links/system_controller/protocol.h"
#include "kernel/devices/KSQ_device_methods.h"

namespace {
struct BufferRange {
  u64 address;
  u32 size;

  u64 end() const { return address + size; }
};

class SMCControl final : public HMXService {
 public:
  void systemReady(RunLoop& run_loop) override {
    start_loop_ = &run_loop;
    HMX_log(kLogDebug, "%s service ready!!\n", "smc-control");
  }

  // Reading the property `kControllerLink` always fails: it would describe buffers that the image provides for the
  // link, but the host provides them by setting this property.
  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    if (key != kControllerLink) return HMXService::getProperty(key, out, client);
    return is_started_ ? IoStatus::error : IoStatus::no_memory;
  }

  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    Reader reader(data);
    switch (key) {
      case kControllerEnable: return enable(reader.read<u8>());
      case kControllerLink: {
        const auto descriptor = reader.read<ControllerLinkDescriptor>();
        if (reader.failed() || reader.remaining()) return HMX_failure(IoStatus::bad_argument);
        return connect(descriptor);
      }
      case kSmcOutputPinSetting: {
        const auto output = reader.read<SmcOutputPinSetting>();
        if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
        HMX_board_smc_gpio_write(output.output, output.value, nullptr, nullptr);
        return IoStatus::ok;
      }
      default: return HMXService::setProperty(key, data, client);
    }
  }

 private:
  IoStatus enable(bool on) {
    if (!has_rings_) return HMX_failure(IoStatus::error);
    if (!std::exchange(is_started_, true)) controller_endpoint.start(*start_loop_);
    if (on) controller_endpoint.setActive(true);
    return IoStatus::ok;
  }

  IoStatus connect(const ControllerLinkDescriptor& descriptor) {
    constexpr u32 kFirstLine = 0x1'0000, kLines = 0x400;
    if (has_rings_) return HMX_failure(IoStatus::error);
    const BufferRange transmit{descriptor.transmit, descriptor.transmit_size};
    const BufferRange receive{descriptor.receive, descriptor.receive_size};
    if (const IoStatus status = controller_endpoint.set_interrupt_handler(
            kFirstLine | descriptor.interrupt % kLines, ring_doorbell, this);
        status != IoStatus::ok)
      return HMX_failure(status);
    if (!transmit.size && !receive.size) return IoStatus::ok;
    if (const IoStatus status = map_buffers(transmit, receive); status != IoStatus::ok)
      return HMX_failure(status);
    has_rings_ = true;
    map_doorbell(descriptor);
    return IoStatus::ok;
  }

  // Maps the two buffers. If they are adjacent, they are mapped together, because they may share a page.
  static IoStatus map_buffers(const BufferRange& transmit, const BufferRange& receive) {
    auto first = std::make_unique<PeerBuffer>(), second = std::make_unique<PeerBuffer>();
    std::span<std::byte> transmitted, received;
    if (transmit.end() == receive.address || receive.end() == transmit.address) {
      const u64 start = std::min(transmit.address, receive.address), size = u64{transmit.size} + receive.size;
      if (size > ~u32{0} || !first->map(start, static_cast<u32>(size))) return IoStatus::no_mapping;
      transmitted = first->bytes().subspan(transmit.address - start, transmit.size);
      received = first->bytes().subspan(receive.address - start, receive.size);
    } else {
      if (transmit.size && !first->map(transmit.address, transmit.size)) return IoStatus::no_mapping;
      if (receive.size && !second->map(receive.address, receive.size)) return IoStatus::no_mapping;
      transmitted = first->bytes();
      received = second->bytes();
    }
    first.release();  // the destructors would unmap the buffers, which stay in use
    second.release();
    return controller_endpoint.setBuffers(transmitted, received);
  }

  void map_doorbell(const ControllerLinkDescriptor& descriptor) {
    const u64 offset = descriptor.doorbell - controller_doorbells.base;
    if (offset >= controller_doorbells.size || KSQ_dev_map_registers(&controller_doorbells) != KSQ_ST_OK)
      return ignore(HMX_failure(IoStatus::bad_argument));
    doorbell_ = controller_doorbells.base + offset;
    doorbell_value_ = descriptor.doorbell_value;
  }
  static void ring_doorbell(void* context) {
    const SMCControl& control = *static_cast<SMCControl*>(context);
    if (control.doorbell_) write_register32(control.doorbell_, control.doorbell_value_);
  }

  RunLoop* start_loop_ = nullptr;
  u64 doorbell_ = 0;  // address of the controller's doorbell register, which is mapped
  u32 doorbell_value_ = 0;
  bool has_rings_ = false, is_started_ = false;
};

constinit SMCControl control;
}  // namespace

SERVICE(smc_control, control);
