#include "display/mipi/controller_client.h"

#include "display/mipi/controller.h"

class PYXMIPIControllerEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXMIPIControllerEPClient, PYXAVEPClient);

 public:
  bool start(ZLKService* provider) override;
};

namespace {
using Controller = VelkoPYXSynopsysMIPIDSIController;

constexpr u64 kMaxPacketSize = 32;  // maximum size of a packet in bytes
enum PanelReadRecordSlot : u32 {
  kAnswerLength = 1,
  kAnswer = 2,
  kReadPacketType = 4,
  kReadBufferSize = 5,
  kReadParameters = 6
};
enum PanelWriteRecordSlot : u32 { kWritePacketType = 1, kWriteLength = 2, kWrittenBytes = 3 };

void handle_short_read(Controller& controller, AVRecord& record) {
  std::array<u8, 2> buffer = record.get<std::array<u8, 2>>(kReadParameters);
  record.set(0, controller.link().receiveShortCommand(record.get<u8>(kReadPacketType), buffer.data()));
  record.set(kAnswerLength, u64{buffer.size()});
  record.set(kAnswer, buffer);
}

void handle_long_read(Controller& controller, AVRecord& record) {
  std::array<u8, kMaxPacketSize> buffer = record.get<std::array<u8, kMaxPacketSize>>(kReadParameters);
  std::size_t length = record.get<u64>(kReadBufferSize);
  if (length > kMaxPacketSize) {
    record.set(0, IoStatus::bad_argument);
    return;
  }
  const IoStatus status =
      controller.link().receiveLongCommand(record.get<u8>(kReadPacketType), buffer.data(), &length);
  record.set(0, status);
  if (status != IoStatus::ok) return;
  record.set(kAnswerLength, u64{length});
  record.set(kReadParameters, buffer);  // the answer also replaces the parameters
  std::memcpy(record.data(kAnswer, length).data(), buffer.data(), length);
}

void handle_short_write(Controller& controller, AVRecord& record) {
  const auto parameters = record.get<std::array<u8, 2>>(kWrittenBytes);
  record.set(
      0, controller.link().sendShortCommand(record.get<u8>(kWritePacketType), parameters[0], parameters[1]));
}

void handle_long_write(Controller& controller, AVRecord& record) {
  const u64 length = record.get<u64>(kWriteLength);
  if (length > kMaxPacketSize) {
    record.set(0, IoStatus::bad_argument);
    return;
  }
  const auto bytes = record.get<std::array<u8, kMaxPacketSize>>(kWrittenBytes);
  record.set(
      0, controller.link().sendLongCommand(record.get<u8>(kWritePacketType), std::span(bytes).first(length)));
}

constexpr AVCommand kCommands[] = {{"MIPIShortRead", 0x80, handle_av_command<handle_short_read>},
                                   {"MIPILongRead", 0x80, handle_av_command<handle_long_read>},
                                   {"MIPIShortWrite", 0x50, handle_av_command<handle_short_write>},
                                   {"MIPILongWrite", 0x50, handle_av_command<handle_long_write>}};
}  // namespace

bool PYXMIPIControllerEPClient::start(ZLKService* provider) {
  return startClient<VelkoPYXSynopsysMIPIDSIController>(provider, kCommands);
}

Ref<PYXAVEPClient> make_mipi_controller_client() { return make<PYXMIPIControllerEPClient>(); }
