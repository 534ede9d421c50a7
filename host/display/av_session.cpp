#include "host/display/av_session.h"

#include <algorithm>

#include "host/text.h"

namespace host {

const DisplaySession* AvSession::find(const DisplaySessions& sessions, std::string_view name, u32 unit) {
  for (const auto& [interface, session] : sessions.all()) {
    const Property* const own = session.properties.find("ZORCName");
    if (own && own->text == name && session.properties["ZORCUnit"].number == unit) return &session;
  }
  return nullptr;
}

AvSession::AvSession(DisplaySessions& sessions, std::string_view name, u32 unit) : sessions_(sessions) {
  const auto is_found = [&] {
    session_ = find(sessions, name, unit);
    return session_ != nullptr;
  };
  if (!sessions.session.run_until(is_found))
    throw std::runtime_error(
        print("the display offers no session %s for unit %u", std::string(name).c_str(), unit));
}

AvSession::Answer AvSession::command(u32 index, u32 size, const std::function<void(AVRecord&)>& fill) {
  return send({.index = index, .size = size}, fill);
}

AvSession::Answer AvSession::send_command_with_data(u32 index, u32 size, u32 data_size,
                                                    const std::function<void(AVRecord&)>& fill) {
  return send({.flags = AVRecordHeader::kVariableSize, .index = index, .size = size + data_size}, fill);
}

// Sends a command that returns an object. Objects can be large, so they are transferred through the host's memory.
Property AvSession::copy(u32 index) {
  constexpr u32 kFields = 48, kRoom = 256 << 10;
  std::vector<std::byte> record(sizeof(AVRecordHeader) + kFields + kRoom);
  const AVRecordHeader header{
      .flags = AVRecordHeader::kVariableSize, .index = index, .size = kFields + kRoom};
  std::memcpy(record.data(), &header, sizeof header);
  AVRecord(std::span(record).subspan(sizeof header)).set(0, u32{kRoom});
  auto [status, data] =
      session_->send_command_with_large_answer(kAvRecordPacketType, record, static_cast<u32>(record.size()));
  data.erase(data.begin(), data.begin() + std::min(data.size(), sizeof header));
  const Answer answer(status, std::move(data));
  if (status != IoStatus::ok || answer.get<IoStatus>(1) != IoStatus::ok)
    throw std::runtime_error(
        print("the display refuses command %u with status %#x", index, answer.get<u32>(1)));
  return read_property(answer.data(3, answer.get<u32>(2)));
}

u16 AvSession::begin(const AVRecordHeader& header, const std::function<void(AVRecord&)>& fill) const {
  std::vector<std::byte> record(sizeof header + header.size);
  std::memcpy(record.data(), &header, sizeof header);
  AVRecord fields{std::span(record).subspan(sizeof header)};
  if (fill) fill(fields);
  return session_->begin_command(kAvRecordPacketType, record);
}

AvSession::Answer AvSession::send(const AVRecordHeader& header, const std::function<void(AVRecord&)>& fill) {
  auto answer = sessions_.await_answer(begin(header, fill));
  if (answer.data.size() >= sizeof header)
    answer.data.erase(answer.data.begin(), answer.data.begin() + sizeof header);
  return {answer.status, std::move(answer.data)};
}

}  // namespace host
