#include "display/av/sac_controller.h"

#include "display/av/service/service.h"

class PYXAVRemoteSACControllerEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVRemoteSACControllerEPClient, PYXAVEPClient);

 public:
  using PYXAVEPClient::PYXAVEPClient;
  bool isBootComplete() const { return is_boot_complete_; }
  void complete_boot() { is_boot_complete_ = true; }

 private:
  bool is_boot_complete_ = false;
};

namespace {
constexpr AVCommand kCommands[] = {
    {"SelectSACAggressorIndex", 48,
     av_command<PYXAVRemoteSACController,
                [](auto& controller, AVRecord& record) {
                  record.set(0, controller.selectSACAggressorIndex(record.get<u32>(1), record.get<u32>(2)));
                }>},
    {"BootComplete", 16, [](PYXAVEPClient& client, AVRecord& record) {
       static_cast<PYXAVRemoteSACController&>(client.owner()).handleBootComplete();
       static_cast<PYXAVRemoteSACControllerEPClient&>(client).complete_boot();
       record.set(0, IoStatus::ok);
     }}};
}

PYXAVRemoteSACController::~PYXAVRemoteSACController() = default;

bool PYXAVRemoteSACController::start(ZLKService* provider) {
  ZLKService::start(provider);
  const auto client = make<PYXAVRemoteSACControllerEPClient>(kCommands, *this, false);
  if (PYXAVEPClient::createStaticClient(*this, client, "pyxav-sac-zorc", "pyxav-sac-ep", getSACUnit())) {
    client_ = client;
    published_ = addNotification(ZLKServiceNotification::registers, [this](ZLKService& service) {
      if (auto* const display = _ZLKDynamicCast<PYXAVService>(&service)) handleAVServicePublished(*display);
    });
    terminated_ = addNotification(ZLKServiceNotification::terminates, [this](ZLKService& service) {
      if (auto* const display = _ZLKDynamicCast<PYXAVService>(&service)) handleAVServiceTerminated(*display);
    });
  }
  registerService();
  return true;
}

void PYXAVRemoteSACController::willTerminate(ZLKService* provider) {
  for (const auto& watch : {published_, terminated_})
    if (watch) watch->remove();
  ZLKService::willTerminate(provider);
}

bool PYXAVRemoteSACController::isBootComplete() const { return client_ && client_->isBootComplete(); }

IoStatus PYXAVRemoteSACController::sendAgilityTable(u32 table, std::span<const AgilityRow> rows) {
  constexpr u32 kFirstRow = 3, kSlot = 16;
  if (!client_) return IoStatus::not_ready;
  std::vector<std::byte> bytes((kFirstRow + rows.size()) * kSlot);
  AVRecord fields(bytes);
  fields.set(1, table);
  fields.set(2, static_cast<u32>(rows.size()));
  for (u32 i = 0; i < rows.size(); ++i) {
    const auto to = fields.data(kFirstRow + i, kSlot);
    std::memcpy(to.data(), &rows[i].aggressor, sizeof rows[i].aggressor);
    std::memcpy(to.data() + sizeof rows[i].aggressor, &rows[i].noise_width, sizeof rows[i].noise_width);
  }
  const IoStatus status = client_->sendRecord(0, bytes, rows.empty() ? 0 : AVRecordHeader::kVariable);
  return status == IoStatus::ok ? fields.get<IoStatus>(0) : status;
}
