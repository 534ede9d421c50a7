// Guards for the link to the panel
#pragma once
#include "display/dsi/link.h"

// An exchange with the panel, which may consist of several packets and waits. Other exchanges wait until it is
// complete.
class PanelLink::Transaction {
 public:
  explicit Transaction(PanelLink& link) : link_(link) {
    link_.workloop_->runAction([&] {
      while (link_.is_busy_) ignore(link_.workloop_->sleep(&link_.is_busy_));
      link_.is_busy_ = true;
    });
  }
  ~Transaction() {
    link_.workloop_->runAction([&] {
      link_.is_busy_ = false;
      ZLKWorkloop::wakeup(&link_.is_busy_, true);
    });
  }
  Transaction(const Transaction&) = delete;

 private:
  PanelLink& link_;
};

class PanelLink::LinkUserGuard {
 public:
  explicit LinkUserGuard(PanelLink& link) : link_(link) { ++link_.users_; }
  ~LinkUserGuard() { --link_.users_; }
  LinkUserGuard(const LinkUserGuard&) = delete;

 private:
  PanelLink& link_;
};
