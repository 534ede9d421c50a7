// The host's display driver.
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

  u32& pixel(u32 x, u32 y) const {  // 0xAARRGGBB
    return memory.at<u32>(y * description.bytes_per_row + 4 * x);
  }
};

class DisplayDriver {
 public:
  struct Layer {
    Surface surface;                    // none: what is there stays
    Rectangle source{}, destination{};  // empty: all of the surface, in the upper left corner
    u32 rotation = 0;                   // quarters, clockwise; 4: mirrored, 5: upside down
    bool is_removed = false;            // what is there, if there is no surface
    bool is_ready = true;               // else somebody still paints it; swap_signal says when it is
  };
  struct Completion {
    bool is_shown;
    soc::Time time;
  };

  DisplayDriver(Session& session, BootLoader& boot_loader);

  void connect();                                         // when the boot loader has started the display
  void begin_anew();                                      // with a firmware that is started again
  void hand_over();                                       // to another driver, for which the firmware goes on
  void take_over();                                       // from one that has stopped
  void start_burn_in(std::span<const u32> history = {});  // compensation, with what an earlier start has left
  void renew_compensation();                              // by the wear that there is now
  void switch_power(bool on);
  void enable(bool on);                     // the display, whose panel may go on by itself without it
  Surface allocate(u32 width, u32 height);  // 'BGRA'

  u32 start_swap();
  // `changed` is all that differs from the picture before, in the source of the layer; empty: anything may.
  HostCode submit(u32 swap_id, const std::vector<Layer>& layers, u32 background = 0,
                  const Rectangle& changed = {});
  HostCode submit(GXVSwap swap, const std::vector<Layer>& layers);  // with what else the host may say of it
  // Both at once; throws what is refused.
  u32 show(const std::vector<Layer>& layers, u32 background = 0, const Rectangle& changed = {});
  const Completion& wait(u32 swap_id, soc::Time patience = soc::kSecond);

  // Records of the pipe's blocks (display/registry/block_data.h)
  template <typename Record>
  HostCode set_record(u32 type, const Record& record, std::initializer_list<u64> parameters = {}) {
    return set_block(type, std::span(parameters.begin(), parameters.size()),
                     {reinterpret_cast<const u8*>(&record), sizeof record});
  }
  template <typename Record>
  HostCode get_record(u32 type, Record& record, std::initializer_list<u64> parameters = {}) {
    return get_block(type, std::span(parameters.begin(), parameters.size()),
                     {reinterpret_cast<u8*>(&record), sizeof record});
  }
  // Only what the record leads to is filled.
  template <typename Record>
  HostCode get_buffer(u32 type, const Record& record, std::initializer_list<u64> parameters = {}) {
    return send_block(host_calls::get_buf_block, type, std::span(parameters.begin(), parameters.size()),
                      {reinterpret_cast<const u8*>(&record), sizeof record});
  }

  void complete(u32 swap_id, bool is_shown);  // what the firmware reports; once for each swap

  Session& session;
  DisplayLink link{session};
  PanelHistory panel_history;  // if the firmware wants help with it
  BurnInHost burn_in;
  DisplayRegistry registry{link};
  u32 started_swaps = 0;
  std::map<u32, Completion> completions;  // by swap
  u64 due = 0;                            // when swaps from now on are to be shown; ticks, 0: at once
  std::map<u32, u32> properties;          // what the firmware has told of its runtime properties, by number
  // What the factory has stored for the display, by the service that knows it
  std::map<std::string, std::vector<u8>> product, provider;
  std::map<std::string, u32> figures;    // what the firmware shows in the registry
  std::vector<bool> plug_news;           // whether there is an external display, as it changes
  bool is_on = true, is_visible = true;  // the display, as the firmware says
  u32 lightings = 0;                     // how often the firmware has lit the panel

 private:
  HostCode get_block(u32 type, std::span<const u64> parameters, std::span<u8> record);
  HostCode set_block(u32 type, std::span<const u64> parameters, std::span<const u8> record) {
    return send_block(host_calls::set_block, type, parameters, record);
  }
  template <typename Declared>
  HostCode send_block(Declared call, u32 type, std::span<const u64> parameters, std::span<const u8> record) {
    BlockHeader header{};
    std::ranges::copy(parameters, header.begin());
    BlockRecord bytes{};
    std::ranges::copy(record, bytes.begin());
    return link.call(call, 0, type, 0, header, static_cast<u32>(parameters.size()), bytes, record.size(),
                     false);
  }

  BootLoader& boot_loader_;
  u32 surfaces_ = 0;
  std::map<u32, Buffer> lent_;  // to the firmware, by handle
};

}  // namespace host
