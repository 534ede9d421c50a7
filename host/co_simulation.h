// Runs several images in common simulated time (soc/connected_chips.h): one in the middle, connected to each of its
// neighbours. If any of them stops, the run ends with an exception that gives the reason.
//
//   host::CoSimulation simulation(hub.session, sensing.session, display.session);
//   simulation.to(display.session).connect(hub.chip.link(3).peer, display.chip.link(3).peer);
#pragma once
#include <algorithm>
#include <map>

#include "host/session.h"
#include "soc/connected_chips.h"

namespace host {

class CoSimulation {
 public:
  template <std::same_as<Session>... Neighbours>
  explicit CoSimulation(Session& middle, Neighbours&... neighbours) : middle_(middle) {
    (to(neighbours), ...);
  }

  soc::ConnectedChips& to(Session& neighbour) {
    return joints_.try_emplace(&neighbour, middle_.chip.core, neighbour.chip.core).first->second;
  }

  bool run_until(const std::function<bool()>& done, soc::Time timeout = soc::kSecond) {
    const auto stopped = [&] {
      return std::ranges::find_if(joints_, [](const auto& joint) { return joint.first->stop_code(); });
    };
    const bool is_done =
        middle_.run_until([&] { return stopped() != joints_.end() || (done && done()); }, timeout);
    if (const auto joint = stopped(); joint != joints_.end())
      joint->first->run_for(0);  // throws the exception that describes why it stopped
    return is_done;
  }
  void run_for(soc::Time duration) { run_until({}, duration); }

 private:
  Session& middle_;
  std::map<Session*, soc::ConnectedChips> joints_;
};

}  // namespace host
