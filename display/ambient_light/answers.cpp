#include "display/ambient_light/answers.h"

#include "display/brightness/log.h"

void report_unknown_command(u32 type) {
  zlk_log(kLogErrors, "Error. Unrecognized command %d. Command range is %d -%d", type, LTQ::kFirstCommand,
          LTQ::kLastCommand);
}

void answer_ping(const ZLKService& client, const ZLKCommand& command, Bytes payload) {
  ltq_log(kLtqEvents, "Ping received");
  ltq_log(kLtqEvents, "provider = %p", static_cast<void*>(client.getProvider().get()));
  command.reply(IoStatus::ok, payload);
}

void execute_command(LTQService& root, const ZLKCommand& command, Bytes payload) {
  const auto type = static_cast<LTQ::CommandType>(command.type);
  ZLK_ASSERT(root.respondsToCommand(type), "provider->respondsToCommand(cmd)",
             "LTQRootService should respond to all commands or forward them appropriately");
  const auto result = _ZLKDynamicCast<ZLKData>(root.handleCommand(type, payload));
  command.reply(IoStatus::ok, result ? result->bytes() : Bytes());
}
