#include "kit/work/mailbox_source.h"

#include "kit/log.h"

Ref<ZLKMailboxEventSource> ZLKMailboxEventSource::create(_ksq_endpoint_handle handle, Action action,
                                                         Filter filter) {
  auto source = make<ZLKMailboxEventSource>(std::move(action), std::move(filter));
  const KSQ_status status = KSQ_mbi_endpoint_attach(handle, endpoint_rcv_callback, source.get());
  if (!KSQ_ST_IS_ERROR(status)) return source;
  zlk_log(kLogErrors, "[%s] error: attach failed: %#x 0x%x", source->class_name(), handle, +status);
  return nullptr;
}

bool ZLKMailboxEventSource::endpoint_rcv_callback(void* context, u64 word) {
  auto* const source = static_cast<ZLKMailboxEventSource*>(context);
  source->log_lifecycle("endpoint_rcv_callback");
  if (source->filter_ && source->filter_(word)) return true;
  ignore(source->signal());
  return false;
}
