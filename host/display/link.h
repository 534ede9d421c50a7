// The host's end of the display link: calls the firmware and answers its calls, nested as they come.
//
//   DisplayLink link(session);
//   link.answer(driver_calls::may_start, [] { return true; });
//   link.open();
//   const u32 width = link.call(host_calls::display_width);
//
// An answer may itself call the firmware, which serves that while it waits.
#pragma once
#include "display/protocol/call.h"
#include "display/protocol/link_message.h"
#include "host/session.h"

namespace host {

class DisplayLink {
 public:
  explicit DisplayLink(Session& session);

  void open();        // once the firmware has asked for it
  void begin_anew();  // with a firmware that is started again

  template <u32 code, typename Result, typename... Arguments>
  Result call(Call<code, Result(Arguments...)> call, std::type_identity_t<Arguments>... arguments) {
    return call.make([this](auto input, auto output) { transmit(code, input, output); }, arguments...);
  }
  const link_region::State& state() const { return region_.at<link_region::State>(link_region::kState); }
  // Any record, sensible or not.
  void transmit(u32 selector, std::span<const u8> input, std::span<u8> output);

  template <typename Declared, typename Operation>
  void answer(Declared call, Operation operation) {
    answers_[call.selector] = [=](std::span<const u8> input, std::span<u8> output) {
      return call.serve(input, output, operation);
    };
  }

 private:
  using Answer = std::function<bool(std::span<const u8> input, std::span<u8> output)>;
  struct Stream {
    u32 opener, index;
    u32 top = 0;      // bytes of our buffer in use
    u32 depth = 0;    // calls of either side that are under way
    u32 replies = 0;  // not yet taken by whoever waits, which is always the innermost call
  };

  void receive(LinkMessage message);
  void serve(Stream& stream, LinkMessage message);
  Stream& stream_to_use();
  void tell(bool from_host, u32 selector, std::span<const u8> input,
            std::optional<std::span<const u8>> output) const;
  std::span<u8> buffer(u32 side, const Stream& stream) const;

  Session& session_;
  Buffer region_;
  u32 alignment_ = 0;  // of calls; 0 until the firmware is ready
  std::map<u32, Answer> answers_;
  Stream streams_[2][link_region::kStreams];
  std::vector<Stream*> serving_;  // the firmware's calls that are being answered
};

}  // namespace host
