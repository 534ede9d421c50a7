// Simulates the sensing coprocessor for the always-on processor: three endpoints with one service each.
#pragma once
#include "host/hub/machine.h"

namespace host {

class SensingCoprocessor {
 public:
  explicit SensingCoprocessor(HubMachine& machine);

  // Returns when the endpoints are open. Must be called again after each restart of the image, before anything is sent.
  void start();

 private:
  struct Peer {
    Peer(Session& session, Mailbox& mailbox, u32 endpoint, const char* name, u32 id);

    LinkEndpoint link;
    HubService service;
  };

  Session& session_;
  Mailbox mailbox_;
  Peer motion_, comm_, detent_;

 public:
  HubService &motion = motion_.service, &comm = comm_.service, &detent = detent_.service;
};

}  // namespace host
