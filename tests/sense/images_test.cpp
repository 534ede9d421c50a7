// needs: images/sensefw_wx72 images/sensefw_wx73 images/sensefw_wx74 images/sensefw_wx75 images/sensefw_wx76
// Checks how the images differ: the devices that they announce, their threads, and the statistics that they keep.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/sense/machine.h"

namespace {
struct Thread {
  std::string name;
  u32 priority;
  u64 stack;
  auto operator<=>(const Thread&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Thread& thread) {
  return out << thread.name << ' ' << thread.priority << ' ' << thread.stack;
}

struct Device {
  CommInterface interface;
  std::string name;
  u32 descriptor;  // size in bytes
  auto operator<=>(const Device&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Device& device) {
  return out << int{device.interface} << ' ' << device.name << ' ' << device.descriptor;
}

struct Image {
  std::string name;
  std::vector<Device> devices;  // in the order in which the image announces them
  std::vector<Thread> threads;
  std::vector<u32> statistics;  // size in bytes for each interface
};

const std::vector<Thread> kEverywhere{{"power", 0, 2048},       {"system", 15, 4096},
                                      {"tl_scm_tx", 25, 2048},  {"tl_scm_rx", 20, 5120},
                                      {"accel_thrd", 6, 2048},  {"mbox_incoming_hid", 20, 2048},
                                      {"ksq_ep_work", 57, 2048}};
const Thread kTouchThread{"tulvo", 15, 7168}, kForwardingTouch{"tulvo", 28, 1536},
    kLink{"wqn_comm", 20, 2048}, kStream{"kls", 4, 4096}, kCrown{"merva", 15, 2048},
    kFirstOptical{"bc_optical", 5, 6144}, kSecondOptical{"bc_optical", 5, 4096};

const std::vector<Device> kFirstDevices{{kTouch, "multi-touch", 138}, {kMerva, "merva", 104},
                                        {kTelurix, "telurix", 225},   {kFerrane, "ferrane", 107},
                                        {kKelsund, "kelsund", 45},    {kVandrel, "vandrel", 95},
                                        {kOptical, "optical", 245}};
std::vector<Device> second_devices(u32 touch_descriptor, bool has_kelsund) {
  std::vector<Device> devices{{kTouch, "multi-touch", touch_descriptor},
                              {kMerva, "merva", 104},
                              {kTelurix, "telurix", 225},
                              {kFerrane, "ferrane", 107},
                              {kKelsund, "kelsund", 45},
                              {kOptical, "optical", 245}};
  if (!has_kelsund) devices.erase(devices.begin() + 4);
  return devices;
}

const std::vector<Image> kImages{
    {"sensefw_wx72",
     kFirstDevices,
     {kTouchThread, kLink, kStream, kFirstOptical},
     {176, 212, 64, 8, 36, 64, 252, 4}},
    {"sensefw_wx73",
     kFirstDevices,
     {kTouchThread, kLink, kStream, kFirstOptical},
     {176, 212, 64, 8, 36, 64, 252, 4}},
    {"sensefw_wx74",
     second_devices(138, true),
     {kTouchThread, kLink, kStream, kCrown, kSecondOptical},
     {176, 212, 64, 8, 36, 56, 204, 0}},
    {"sensefw_wx75",
     second_devices(138, false),
     {kTouchThread, kCrown, kSecondOptical},
     {156, 212, 64, 8, 36, 0, 204, 0}},
    {"sensefw_wx76",
     second_devices(114, true),
     {kForwardingTouch, kLink, kStream, kCrown, kSecondOptical},
     {176, 212, 64, 8, 36, 56, 204, 0}},
};

std::vector<Device> announced(const host::SensingHost& host) {
  std::vector<Device> devices;
  for (const host::SensingReport& report : host.reports) {
    AnnouncedDevice head;
    if (report.interface != kComm || report.bytes[0] != head.report || report.bytes.size() < sizeof head)
      continue;
    head = host::value_at<AnnouncedDevice>(report.bytes, 0);
    const CommInterface interface { head.interface };
    const host::SensingDevice& device = host.devices.at(interface);
    devices.push_back({interface, device.name, static_cast<u32>(device.report_descriptor.size())});
  }
  return devices;
}

std::vector<u32> statistics(host::SensingHost& host) {
  constexpr u32 kHead = 5, kMax = 512;
  std::vector<u32> sizes;
  for (u8 interface = 0; interface < kCommInterfaceCount; ++interface) {
    EXPECT_EQ(host.set(kComm, 0xA0, {interface, 0, 0, 0, 0}).status, IoStatus::ok);
    sizes.push_back(static_cast<u32>(host.get(kComm, 0xA0).data.size()) - kHead);
    EXPECT_LT(sizes.back(), kMax);
  }
  return sizes;
}

std::vector<Thread> threads(host::Session& session) {
  session.crash_logs.request();
  EXPECT_TRUE(session.run_until([&] { return !session.crash_logs.logs.empty(); }));
  std::vector<Thread> all;
  for (const auto& thread : session.crash_logs.logs.at(0).threads)
    all.push_back({thread.name, thread.base_priority, thread.stack_size});
  return all;
}

TEST(SensingImages, CreateTheExpectedDevicesAndThreads) {
  for (const Image& image : kImages) {
    SCOPED_TRACE(image.name);
    host::SensingMachine machine(image.name);
    machine.session.boot();
    machine.session.run_for(200 * soc::kMillisecond);
    EXPECT_EQ(announced(machine.host), image.devices);
    EXPECT_EQ(statistics(machine.host), image.statistics);
    EXPECT_EQ(machine.host.get(kComm, 0x67).data.size(), 100u) << "the size is the same in all images";
    std::vector<Thread> wanted = image.threads, found = threads(machine.session);
    wanted.insert(wanted.end(), kEverywhere.begin(), kEverywhere.end());
    std::ranges::sort(wanted);
    std::ranges::sort(found);
    EXPECT_EQ(found, wanted);
  }
}
}  // namespace
