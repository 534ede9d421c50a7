#include "display/mipi/sac_controller.h"

#include "display/panel/aggressor_table.h"
#include "kit/log.h"
#include "kit/services/driver.h"

using SacController = VelkoPYXMIPIDisplaySACController;

bool SacController::start(ZLKService* provider) {
  setWorkloop(ZLKWorkloop::create("sac-controller"));
  display_changes_ =
      PYXAVAsyncEventSource::create([this] { handle_display_change(); }, *this, "setDisplayAsync");
  if (display_changes_) return PYXAVRemoteSACController::start(provider);
  AV_LOG(kAvError, __func__, "failed to create _setDisplayAsyncEventSource");
  return false;
}

void SacController::stop(ZLKService* provider) {
  display_changes_->disable();
  PYXAVRemoteSACController::stop(provider);
}

void SacController::handleAVServicePublished(PYXAVService& service) {
  setDisplay(_ZLKDynamicCast<VelkoPYXMIPIPanel>(&service));
}
void SacController::handleAVServiceTerminated(PYXAVService& service) {
  const auto is_current = [&] {
    const LockGuard lock(lock_);
    return static_cast<PYXAVService*>(next_display_.get()) == &service;
  };
  if (is_current()) setDisplay(nullptr);
}

// Sets the display whose link rate is controlled. May be called repeatedly; the last display counts. Another thread
// makes the change, because it sends tables to the host and has to wait for the answers.
void SacController::setDisplay(Ref<VelkoPYXMIPIPanel> display) {
  {
    const LockGuard lock(lock_);
    std::swap(next_display_, display);
  }
  display_changes_->signal();
}

void SacController::handle_display_change() {
  {
    const LockGuard lock(lock_);
    display_ = next_display_;
  }
  AV_LOG(kAvInfo, "setDisplayGated", "newDisplay=%p", static_cast<void*>(display_.get()));
  const Ref<VelkoPYXMIPIPanel> display = display_;
  if (!display || !isBootComplete()) return;
  const auto tables = display->getAggressorTables();
  if (!tables || tables->getCount() == 0) {
    AV_LOG(kAvInfo, "setDisplayGated", "display does not support Agile Clocking");
    return;
  }
  if (!tables_) {
    tables_ = ZLKArray::withArray(*tables);
    for (u32 i = 0; i < tables_->getCount(); ++i)
      rate_selections_.push_back({aggressor_table(*tables_, i).getCount()});
  }
  ZLK_ASSERT(tables->isEqualTo(*tables_), "tables->isEqualTo(_initializedAggresorTables)",
             "mismatch aggressor tables");
  reselect_aggressors(*display);
  send_data_rate_tables();
}

void SacController::reselect_aggressors(VelkoPYXMIPIPanel& display) {
  for (u32 i = 0; i < rate_selections_.size(); ++i)
    if (rate_selections_[i].row < aggressor_table(*tables_, i).getCount() &&
        display.selectSACAggressor(i, rate_selections_[i].row) != IoStatus::ok)
      AV_LOG(kAvError, "setDisplayGated", "failed to select aggressor for index %u", i);
}

// Sends the host the tables of the data rates that the panel's link can use, except those that the host has already
// received. If this fails, they are sent when the host connects again or the panel gets power again.
void SacController::send_data_rate_tables() {
  // The number of the current host; another host may start while this function runs.
  const u32 host = host_start_count();
  for (u32 i = 0; i < rate_selections_.size(); ++i) {
    if (rate_selections_[i].sent_to_host == host) continue;
    const auto& table = aggressor_table(*tables_, i);
    const IoStatus status =
        sendAgilityTable(i, table.getCount(), table.getAggressors(), table.getNoiseWidths());
    if (status == IoStatus::ok)
      rate_selections_[i].sent_to_host = host;
    else
      AV_LOG(kAvError, "setDisplayGated", "Failed create aggressor for index %u! ret = 0x%x", i,
             static_cast<u32>(status));
  }
}

void SacController::handleBootComplete() {
  AV_LOG(kAvInfo, __func__, "bootComplete=%p", static_cast<void*>(display_.get()));
  getWorkloop()->runAction([this] { PYXAVRemoteSACController::handleBootComplete(); });
  display_changes_->signal();
}

IoStatus SacController::selectSACAggressorIndex(u32 table, u32 row) {
  const IoStatus status = getWorkloop()->runAction([&] {
    if (!tables_) return IoStatus::unsupported;
    if (table >= rate_selections_.size() || row >= aggressor_table(*tables_, table).getCount())
      return IoStatus::bad_argument;
    rate_selections_[table].row = row;
    return display_ ? display_->selectSACAggressor(table, row) : IoStatus::ok;
  });
  if (status != IoStatus::ok)
    AV_LOG(kAvError, "handleSetSACIndexGated", "error = 0x%08x", static_cast<u32>(status));
  return status;
}

namespace {
constinit SacController sac_controller;
}

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord sac_controller_driver = make_static_driver(sac_controller, ServiceId::sac_controller,
                                                           "pyxav-sac-controller", ServiceId::mipi_root_nub);
