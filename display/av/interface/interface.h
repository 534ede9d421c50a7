// Base class of the services through which the host controls the video link and the audio link of a display. They are
// children of the display's service, PYXAVService.
#pragma once
#include "display/av/base/log.h"
#include "display/av/host/ep_client.h"
#include "display/av/shared_service.h"

class PYXAVService;
struct LinkRecord;

class PYXAVInterface : public SharedLinkService, public PYXAVDelegate {
  KIT_CLASS(PYXAVInterface, ZLKService);

 public:
  ~PYXAVInterface() override;
  bool start(ZLKService* provider) override;
  void stop(ZLKService* provider) override;
  bool open(ZLKService& client) override;
  // Forwards messages to the child services.
  void message(u32 type, u64 argument, ZLKService& sender) override;

  virtual u32 kind() const = 0;  // see PYXAVElementKind
  const char* getInterfaceKey() const;
  u32 getTransport(u32 direction) const;
  bool isLinkEnabled(u32 kind, u32 direction) const;
  u32 getLocation() const override;
  u32 getUnit() const override;
  void setProperties(const ZLKDictionary& properties);

 protected:
  virtual bool handleStart() = 0;
  virtual void handleStop() {}
  virtual void register_itself() { registerService(); }

  // Execute a step of starting, updating or stopping the link, by calling the display's service. run_link_hook() calls
  // the hook for `command`.
  IoStatus run_link_hook(u32 command, LinkRecord& link, u32 direction);  // see AVLinkCommand
  IoStatus prepareLinkHook(LinkRecord& link, u32 direction);
  virtual IoStatus startLinkHook(LinkRecord& link, u32 direction);
  IoStatus didStartLinkHook(LinkRecord& link, u32 direction);
  virtual IoStatus updateLinkHook(LinkRecord& link, u32 direction);
  IoStatus willStopLinkHook(LinkRecord& link, u32 direction);
  IoStatus stopLinkHook(LinkRecord& link, u32 direction);
  IoStatus completeLinkHook(LinkRecord& link, u32 direction);

  Ref<PYXAVService> service_;
};
