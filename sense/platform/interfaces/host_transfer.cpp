#include "sense/platform/interfaces/host_transfer.h"

#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"
#include "kernel/threads/semaphore.h"
#include "sense/platform/gp_dma.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/service_device/relayed_operations.h"
#include "sense/platform/votes.h"

namespace {
gp_dma_chan* dma;
_ksq_semaphore done;

struct TransferHeader {
  u8 ignored, interface;
  u16 value;
};
struct alignas(64) AlignedTransferHeader {  // in its own cache line
  TransferHeader header;
};

struct [[gnu::packed]] TransferNotification {
  u32 report = kTransferNotification;
  u64 address;
  u32 length;
};
static_assert(sizeof(TransferNotification) == 16);
}  // namespace

void gp_dma_ch1_done() { ignore(KSQ_semaphore_signal(&done)); }

bool read_host_memory(u64 address, void* to, u32 length) {
  if (!dma) dma = gp_dma_channel_init(1, gp_dma_ch1_done);
  const DramHold hold(kDramTransfers);
  KSQ_cache_clean_invalidate(to, length);
  gp_dma_add_desc(dma, address, KSQ_vm_virt_to_phys(to), length);
  if (gp_dma_program(dma) != 0) return false;
  ignore(KSQ_semaphore_wait(&done));
  KSQ_dcache_invalidate(to, length);
  return true;
}

IoStatus transfer_from_host(const HostTransfer& transfer) {
  static AlignedTransferHeader place;
  TransferHeader& header = place.header;
  if (transfer.length < sizeof header || !read_host_memory(transfer.address, &header, sizeof header))
    return IoStatus::error;
  const hid_device* const device = comm_iface_device(header.interface);
  if (!device || !device->host_transfer) return IoStatus::bad_argument;
  const IoStatus status =
      to_io_status(device->host_transfer(header.value, transfer.address, transfer.length));
  if (transfer.kind == HostTransfer::kKindWithoutNotification) return status;
  const TransferNotification notice{.address = transfer.address, .length = transfer.length};
  return comm_iface_send(kComm, &notice, sizeof notice, kSendInBulk) ? IoStatus::error : status;
}
