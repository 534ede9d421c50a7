/*
 * Connects a controller of link rates with the host. Commands from the host select a row of a rate
 * table or report that it has started, and `sendAgilityTable` sends such a table the other way.
 * The controller also watches for display services that appear or disappear and passes them to its
 * subclass. Both kinds of event reach the subclass through virtual methods, so it must be ready
 * for them before `start` is called.
 */
#include "display/av/sac_controller.h"

#include "display/av/service/service.h"

class PYXAVRemoteSACControllerEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVRemoteSACControllerEPClient, PYXAVEPClient);

 public:
  bool start(ZLKService* provider) override;
  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override;
};

namespace {
// Slot 0 of each record takes the status. The selection has its table in slot 1 and its row in
// slot 2, which makes 3 * 16 = 0x30 bytes.
constexpr AVCommand kSacCommands[] = {
    {"SelectSACAggressorIndex", 0x30,
     handle_av_command<[](PYXAVRemoteSACController& controller, AVRecord& record) {
       record.set(0, controller.selectSACAggressorIndex(record.get<u32>(1), record.get<u32>(2)));
     }>},
    {"BootComplete", 0x10, handle_av_command<[](PYXAVRemoteSACController& controller, AVRecord& record) {
       controller.handleBootComplete();
       record.set(0, IoStatus::ok);
     }>}};
}  // namespace

bool PYXAVRemoteSACControllerEPClient::start(ZLKService* provider) {
  return startClient<PYXAVRemoteSACController>(provider, kSacCommands, false);
}

void PYXAVRemoteSACControllerEPClient::handleNotification(ZLKEndpointInterface& session, SessionEvent event) {
  // The base class handles the event first, so that `on_host_connected` runs after its session
  // handling.
  PYXAVEPClient::handleNotification(session, event);
  if (event == SessionEvent::connected) static_cast<PYXAVRemoteSACController&>(owner()).on_host_connected();
}

bool PYXAVRemoteSACController::start(ZLKService* provider) {
  log_.read(AVClass::controller);
  ZLKService::start(provider);
  client_ = make<PYXAVRemoteSACControllerEPClient>();
  // Displays are watched only if the client could be created. The service is registered and
  // `start` succeeds in either case.
  if (PYXAVEPClient::createStaticClient(*this, client_, "pyxav-sac-zorc", "pyxav-sac-ep", getSACUnit())) {
    published_ = addNotification(ZLKServiceNotification::registered, [this](ZLKService& service) {
      if (auto* const display = _ZLKDynamicCast<PYXAVService>(&service)) handleAVServicePublished(*display);
    });
    terminated_ = addNotification(ZLKServiceNotification::terminated, [this](ZLKService& service) {
      if (auto* const display = _ZLKDynamicCast<PYXAVService>(&service)) handleAVServiceTerminated(*display);
    });
  }
  registerService();
  return true;
}

void PYXAVRemoteSACController::willTerminate(ZLKService* provider) {
  // Both are null if the client could not be created. They are removed before the base class
  // terminates, because their callbacks use this object.
  for (const auto& notification : {published_, terminated_})
    if (notification) notification->remove();
  ZLKService::willTerminate(provider);
}

// Needs the client that `start` creates, and `count` entries in both arrays. The rows follow the
// slots for status, table and count: two rows take 16 * (3 + 2) = 80 bytes.
IoStatus PYXAVRemoteSACController::sendAgilityTable(u32 table, u32 count, const u64* aggressors,
                                                    const u32* noise_widths) {
  constexpr u32 kFirstRow = 3;
  std::vector<std::byte> bytes(AVRecord::kSlotSize * (kFirstRow + count));
  AVRecord fields(bytes);
  fields.set(1, table);
  fields.set(2, count);
  // Fills exactly one slot: 8 + 4 + 4 = 16 bytes.
  struct AgilityRow {
    u64 aggressor;
    u32 noise_width;
    u32 unused;
  };
  for (u32 i = 0; i < count; ++i) fields.set(kFirstRow + i, AgilityRow{aggressors[i], noise_widths[i], 0});
  const IoStatus status = client_->sendRecord(0, bytes, count ? AVRecordHeader::kVariableSize : 0);
  return status == IoStatus::ok ? fields.get<IoStatus>(0) : status;
}
