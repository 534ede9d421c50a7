// The host's end of the display link: calls the firmware and answers its calls, which may be nested.
//
//   DisplayLink link(session);
//   link.answer(driver_calls::may_start, [] { return true; });
//   link.open();
//   const u32 width = link.call(host_calls::display_width);
//
// An operation that answers a call may itself call the firmware, which serves that call while it waits for the answer.
#pragma once
#include "display/protocol/call.h"
#include "display/protocol/link_message.h"
#include "host/session.h"

namespace host {

class DisplayLink {
 public:
  explicit DisplayLink(Session& session);

  void open();        // waits for the firmware's request
  void begin_anew();  // opens the link to a firmware that has restarted

  template <u32 code, typename Result, typename... Arguments>
  Result call(Call<code, Result(Arguments...)> call, std::type_identity_t<Arguments>... arguments) {
    return call.make([this](auto input, auto output) { transmit(code, input, output); }, arguments...);
  }
  const link_region::State& state() const { return region_.at<link_region::State>(link_region::kState); }
  // Sends any record, even an invalid one.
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
    u32 top = 0;      // used bytes of the host's buffer
    u32 depth = 0;    // open calls from either side
    u32 replies = 0;  // answers received for the innermost call that waits
  };

  void receive(LinkMessage message);
  void serve(Stream& stream, LinkMessage message);
  Stream& stream_to_use();
  void tell(bool from_host, u32 selector, std::span<const u8> input,
            std::optional<std::span<const u8>> output) const;
  std::span<u8> buffer(u32 side, const Stream& stream) const;

  Session& session_;
  Buffer region_;
  u32 alignment_ = 0;  // alignment of calls in the buffer; 0 until the firmware is ready
  std::map<u32, Answer> answers_;
  Stream streams_[2][link_region::kStreams];
  std::vector<Stream*> serving_;  // the firmware's calls that are being answered, innermost last
};

}  // namespace host
