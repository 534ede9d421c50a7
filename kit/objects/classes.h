// The display image's classes, in the order in which the host is told about them. Those that do not exist yet have a
// place already.
#pragma once
#include <array>
#include <string_view>

#include "common/types.h"

struct ZLKMeta {
  const char* name;
  u32 live = 0;   // objects
  u32 total = 0;  // that ever lived
};

constexpr const char* kClassNames[] = {
    "_ZLKMailboxEndpoint", "ZLKSMCService", "VelkoSMC", "_ZLKEndpoint", "_ZLKEndpointClient",
    "ZLKEndpointRoute", "ZLKMBIRoute", "ZLKBEVEndpoint", "ZLKBEVTest", "ZLKBEVTestControl",
    "ZLKBEVTestClient", "ZLKBuiltinAPMailboxEndpoint", "ZLKMailboxEndpoint", "ZLKMBIEndpoint",
    "ZLKEndpointImplBase", "ZLKMailboxRemoteSharedMemoryEndpoint", "ZLKMailboxLocalSharedMemoryEndpoint",
    "ZLKMailboxSharedMemoryEndpointInterface", "ZLKPowerLogService", "ZLKPowerLogClientInterface",
    "ZLKPowerLogClient", "ZLKPlatformExpert", "ZLKSystemService", "ZLKSystemServiceClient", "ZLKNotification",
    "ZLKServiceNotification", "ZLKMeta", "ZLKNumber", "ZLKWorkloop", "ZLKAsyncEventSource",
    "ZLKDispatchQueue", "ZLKEndpoint", "ZLKObject", "ZLKDictionary", "ZLKMailboxEventSource",
    "ZLKEndpointInterface", "ZLKSerializer", "ZLKSerialize", "ZLKString", "ZLKTimerEventSource",
    "ZLKEndpointInterfaceClient", "ZLKData", "ZLKService", "ZLKInterruptEventSource", "ZLKDTService",
    "ZLKEndpointInterfaceClientBase", "ZLKArray", "ZLKEventSourceBase", "ZLKEventSource", "ZLKRootService",
    "ZLKMutableData",
    // Of the application.
    "LTQRootService", "LTQAPServiceEPClient", "LTQService", "LTQAutoService", "LTQBEVServiceEPClient",
    "LTQXTalkService", "DisplayClockManager", "PYXGPIO", "PYXExpertEPClient", "PYXExpertZ7740", "PYXExpert",
    "ZLQSServiceClient", "ZLQSService", "VelkoPYXDisplayService", "VelkoPYXDisplayServiceZORClient",
    "PMGRService", "BrightnessOLED", "BrightnessUtil", "PYXAVController", "PYXAVControllerEPClient",
    "PYXAVDevice", "PYXAVDeviceEPClient", "PYXAVService", "PYXAVServiceEPClient", "PYXAVInterface",
    "PYXAVVideoInterface", "PYXAVVideoInterfaceEPClient", "PYXAVAbstractVideoInterface",
    "PYXAVSliceVideoInterface", "PYXAVSimpleVideoInterface", "PYXAVSplitDisplayVideoInterface",
    "PYXAVSplitDisplay", "PYXAVAudioInterface", "PYXAVAudioInterfaceEPClient", "PYXAVNub", "PYXAVAUPPacket",
    "PYXAVRootNub", "PYXAVElement", "PYXAVVideoTimingElement", "PYXAVVideoColorElement", "PYXAVAudioElement",
    "PYXAVAudioChannelLayoutElement", "PYXAVRemoteSACController", "PYXAVRemoteSACControllerEPClient",
    "VelkoPYXAVPowerController", "PYXAVPowerControllerEPClient", "PYXAVValueSet", "PYXAVElementArray",
    "PYXAVRegisterSet", "PYXAVEventLog", "PYXAVAsyncEventSource", "PYXAVVSDBElement", "PYXAVEPClient",
    "VelkoPYXSynopsysMIPIDSIRootNub", "VelkoPYXSynopsysMIPIDSIController", "PYXMIPIDevice",
    "VelkoPYXMIPIPanel", "VelkoPYXMIPITorvin", "VelkoPYXMIPIPowerController",
    "VelkoPYXMIPIDisplaySACController", "VelkoPYXMIPISACAggressorTable", "PYXMIPIControllerEPClient"};
constexpr u32 kClasses = std::size(kClassNames);

extern std::array<ZLKMeta, kClasses> zlk_classes;

consteval u32 class_index(std::string_view name) {  // a name that is not in the list does not compile
  u32 index = 0;
  while (kClassNames[index] != name) ++index;
  return index;
}
