#include "sense/variants/second_generation/bexite/bexite_pri.h"

BexiteState _bexite_pri_state;
_ksq_semaphore bexite_pri_request;
bool bexite_manual_mode;

namespace {
BexiteClient clients[4];
u32 client_count;
}  // namespace

bool bexite_pri_add_client(const BexiteClient& client) {
  if (client_count == std::size(clients)) return false;
  clients[client_count++] = client;
  return true;
}
