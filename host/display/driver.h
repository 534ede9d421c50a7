// Simulates the host's display driver.
//
//   driver.connect();
//   const Surface photo = driver.allocate(396, 484);
//   const u32 swap = driver.show({{photo}});
//   driver.wait(swap).is_shown ...
#pragma once
#include <algorithm>

#include "display/protocol/driver_calls.h"
#include "display/protocol/host_calls.h"
#include "host/display/burnin_host.h"
#include "host/display/link.h"
#include "host/display/panel_history.h"
#include "host/display/registry.h"

namespace host {

class BootLoader;

struct Surface {
  Buffer memory;
  HostSurface description;

  u32& pixel(u32 x, u32 y) const {  // returns a pixel as 0xAARRGGBB
    return memory.at<u32>(y * description.bytes_per_row + 4 * x);
  }
};

class DisplayDriver {
 public:
  struct Layer {
    Surface surface;                    // if the surface's format is 0, the layer keeps its current surface
    Rectangle source{}, destination{};  // an empty one becomes {0, 0, surface's width, surface's height}
    u32 rotation = 0;                   // clockwise quarter turns; 4: mirrored horizontally, 5: vertically
    bool is_removed = false;            // if true and the surface's format is 0, the layer becomes empty
    // If false, the surface is still being drawn. The call `swap_signal` reports later that it is complete.
    bool is_ready = true;
  };
  struct Completion {
    bool is_shown;
    soc::Time time;
  };

  DisplayDriver(Session& session, BootLoader& boot_loader);

  void connect();                // starts the driver; the boot loader must have started the display
  void reset_connection();       // discards the state of the connection, because the firmware has restarted
  void restart_display();        // stops this driver and starts another one, while the firmware keeps running
  void connect_host_driver();    // starts this driver after another one has stopped
  void take_over_after_crash();  // starts this driver after another one has crashed
  // Starts burn-in compensation with the history of the panel's wear from an earlier run.
  void start_burn_in_tracking(std::span<const u32> history = {});
  void recalculate_burn_in_compensation();  // recalculates the burn-in compensation from the current wear
  void switch_power(bool on);
  void enable(bool on);  // the panel may keep showing a picture while the display is disabled
  Surface allocate(u32 width, u32 height);  // creates a surface with the format 'BGRA'

  u32 start_swap();
  // `changed` is the only part of the layer's source that differs from the previous picture. If it is empty, anything
  // may differ.
  CallStatus submit(u32 swap_id, const std::vector<Layer>& layers, u32 background = 0,
                    const Rectangle& changed = {});
  // Submits a swap whose fields can be set freely.
  CallStatus submit(GXVSwap swap, const std::vector<Layer>& layers);
  // Starts and submits a swap. Throws if the display refuses it.
  u32 show(const std::vector<Layer>& layers, u32 background = 0, const Rectangle& changed = {});
  const Completion& wait(u32 swap_id, soc::Time timeout = soc::kSecond);

  // Access to records of the display pipe's blocks (display/registry/block_data.h)
  template <typename Record>
  CallStatus set_record(u32 type, const Record& record, std::initializer_list<u64> parameters = {}) {
    return set_block(type, std::span(parameters.begin(), parameters.size()),
                     {reinterpret_cast<const u8*>(&record), sizeof record});
  }
  template <typename Record>
  CallStatus get_record(u32 type, Record& record, std::initializer_list<u64> parameters = {}) {
    return get_block(type, std::span(parameters.begin(), parameters.size()),
                     {reinterpret_cast<u8*>(&record), sizeof record});
  }
  // Makes the firmware fill the buffer that the record refers to, without changing the record.
  template <typename Record>
  CallStatus read_block_into_buffer(u32 type, const Record& record,
                                    std::initializer_list<u64> parameters = {}) {
    return send_block(host_calls::get_buf_block, type, std::span(parameters.begin(), parameters.size()),
                      {reinterpret_cast<const u8*>(&record), sizeof record});
  }

  // Called for each swap that the firmware reports; throws if it reports one twice.
  void complete(u32 swap_id, bool is_shown);

  Session& session;
  DisplayLink link{session};
  // Stores the history of the panel's wear if the firmware leaves this to the host.
  PanelHistoryStore panel_history;
  BurnInHost burn_in;
  DisplayRegistry registry{link};
  u32 started_swaps = 0;
  std::map<u32, Completion> completions;  // by swap ID
  u64 due = 0;                    // presentation time of the next swaps in ticks; 0: as soon as possible
  std::map<u32, u32> properties;  // runtime properties that the firmware has reported, by number
  // Data from the factory for the display. They are provided by two of the host's services.
  std::map<std::string, std::vector<u8>> product, provider;
  std::map<std::string, u32> numbers;  // numbers that the firmware has published in the registry
  // For each time that an external display was connected or disconnected: whether it is connected.
  std::vector<bool> plug_events;
  bool is_on = true, is_visible = true;  // the display's state as reported by the firmware
  u32 light_on_count = 0;                // how many times the firmware has switched on the panel's light

 private:
  CallStatus get_block(u32 type, std::span<const u64> parameters, std::span<u8> record);
  CallStatus set_block(u32 type, std::span<const u64> parameters, std::span<const u8> record) {
    return send_block(host_calls::set_block, type, parameters, record);
  }
  template <typename Declared>
  CallStatus send_block(Declared call, u32 type, std::span<const u64> parameters,
                        std::span<const u8> record) {
    BlockHeader header{};
    std::ranges::copy(parameters, header.begin());
    PipeBlockRecord bytes{};
    std::ranges::copy(record, bytes.begin());
    return link.call(call, 0, type, 0, header, static_cast<u32>(parameters.size()), bytes, record.size(),
                     false);
  }

  BootLoader& boot_loader_;
  u32 surfaces_ = 0;
  std::map<u32, Buffer> provided_memory_;  // memory that the host has provided to the firmware, by handle
};

}  // namespace host
