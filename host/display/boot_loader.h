// Simulates the host's boot loader, which starts the display and can show pictures before the host's driver runs.
//
//   machine.boot_loader.start_display();
//   machine.boot_loader.request(kBootSetSurface, BootLoader::describe(surface));
#pragma once
#include "common/bytes.h"
#include "display/protocol/boot_requests.h"
#include "host/display/driver.h"
#include "host/display/sessions.h"

namespace host {

class BootLoader {
 public:
  explicit BootLoader(DisplaySessions& sessions) : sessions_(sessions) {}

  IoStatus start_display() { return request(kBootSetPower, BootPowerSetting{true}); }
  // Provides memory for a resource, such as `kBootWorkMemoryIndex`; must be called before `start_display`.
  IoStatus provide_resource(u32 resource, const Buffer& memory);

  IoStatus request(BootRequestType type) { return send(type, {}).status; }
  template <typename Payload>
  IoStatus request(BootRequestType type, const Payload& payload) {
    return send(type, bytes_of(payload)).status;
  }
  // Sends a request and returns the content of its answer. Throws if the answer is too short.
  template <typename Answer, typename... Payload>
  Answer get(BootRequestType type, const Payload&... payload) {
    const DisplayAnswer answer = send(type, bytes_of(payload)...);
    return read_answer<Answer>(answer, 0);
  }
  template <typename Mode>
  std::vector<Mode> modes(BootRequestType type) {
    const DisplayAnswer answer = send(type, {});
    std::vector<Mode> modes(read_answer<u32>(answer, 0));
    for (u32 i = 0; i < modes.size(); ++i)
      modes[i] = read_answer<Mode>(answer, sizeof(u32) + i * sizeof(Mode));
    return modes;
  }
  DisplayAnswer send(BootRequestType type, DisplayMessageBytes payload = {});

  // Describes a surface in the format 'BGRA' for a request.
  static BootSurface describe(const Surface& surface);
  // Adds a layer to the swap that has been started.
  IoStatus set_layer(u32 index, const Surface& surface, s32 x = 0, s32 y = 0);

 private:
  template <typename Value>
  static Value read_answer(const DisplayAnswer& answer, std::size_t offset) {
    Value value;
    offset += sizeof(BootResponseHeader);
    if (answer.data.size() < offset + sizeof value)
      throw std::runtime_error("the display's answer has only " + std::to_string(answer.data.size()) +
                               " bytes");
    std::memcpy(&value, answer.data.data() + offset, sizeof value);
    return value;
  }

  DisplaySessions& sessions_;
};

}  // namespace host
