#include "common/link/link_word.h"

#include <algorithm>
#include <iterator>

namespace {
constexpr struct {
  u8 command;
  const char* name;
} kCommandNames[] = {
    {0x80, "IOPK_IOP_READY"},
    {0x81, "IOPK_IOP_REQUEST_BUFFER"},
    {0x82, "IOPK_IOP_RX_QUEUE_REGISTER"},
    {0x83, "IOPK_IOP_TX_QUEUE_REGISTER"},
    {0x84, "IOPK_IOP_TX_HISTORY_QUEUE_REGISTER"},
    {0x85, "IOPK_IOP_TX_QUEUE_NOT_EMPTY"},
    {0x86, "IOPK_IOP_TX_QUEUE_START_DONE"},
    {0x87, "IOPK_IOP_TX_QUEUE_STOP_DONE"},
    {0x88, "IOPK_IOP_READY_DEPRECATED_"},
    {0x89, "IOPK_IOP_REQUEST_BUFFER_TAGGED"},
    {0x8A, "IOPK_IOP_RX_QUEUE_REGISTER_TAGGED"},
    {0x8B, "IOPK_IOP_TX_QUEUE_REGISTER_TAGGED"},
    {0x8C, "IOPK_IOP_HIST_QUEUE_REGISTER_TAGGED"},
    {0x8D, "IOPK_IOP_HERE_IS_YOUR_BUFFER_SIZE"},
    {0x8E, "IOPK_IOP_HERE_IS_YOUR_BUFFER_ADDR"},
    {0xA0, "IOPK_IOP_READY_ACK"},
    {0xA1, "IOPK_IOP_HERE_IS_YOUR_BUFFER"},
    {0xA2, "IOPK_IOP_RX_QUEUE_NOT_EMPTY"},
    {0xA3, "IOPK_IOP_TX_QUEUE_START"},
    {0xA4, "IOPK_IOP_TX_QUEUE_STOP"},
    {0xA5, "IOPK_IOP_QUEUE_UPDATE_RDPTR"},
    {0xA6, "IOPK_IOP_QUEUE_UPDATE_WRPTR"},
    {0xB0, "IOPK_IOP_DATA_BEGIN"},
    {0xB1, "IOPK_IOP_DATA"},
    {0xB2, "IOPK_IOP_DATA_END"},
    {0xC0, "IOPK_IOP_SHUTDOWN"},
    {0xC1, "IOPK_IOP_SHUTDOWN_ACK"},
    {0xD0, "IOPK_IOP_PRIVATE_CMD0"},
    {0xD1, "IOPK_IOP_PRIVATE_CMD1"},
    {0xD2, "IOPK_IOP_PRIVATE_CMD2"},
    {0xD3, "IOPK_IOP_PRIVATE_CMD3"},
    {0xD4, "IOPK_IOP_PRIVATE_CMD4"},
    {0xD5, "IOPK_IOP_PRIVATE_CMD5"},
    {0xD6, "IOPK_IOP_PRIVATE_CMD6"},
    {0xD7, "IOPK_IOP_PRIVATE_CMD7"},
    {0xD8, "IOPK_IOP_PRIVATE_CMD8"},
    {0xD9, "IOPK_IOP_PRIVATE_CMD9"},
    {0xDA, "IOPK_IOP_PRIVATE_CMD10"},
    {0xDB, "IOPK_IOP_PRIVATE_CMD11"},
    {0xDC, "IOPK_IOP_PRIVATE_CMD12"},
    {0xDD, "IOPK_IOP_PRIVATE_CMD13"},
    {0xDE, "IOPK_IOP_PRIVATE_CMD14"},
    {0xDF, "IOPK_IOP_PRIVATE_CMD15"},
};
}  // namespace

const char* link_command_name(u64 command) {
  const auto* const found =
      std::ranges::find(kCommandNames, command, [](const auto& row) -> u64 { return row.command; });
  return found == std::end(kCommandNames) ? "Unknown" : found->name;
}
