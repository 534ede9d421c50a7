// The data stream of a UART, which is powered only while the stream is in use. The stream must be used on the client's
// run loop.
#pragma once
#include "hub/links/baseband/uart_device.h"

class UartStreamClient {
 public:
  virtual void receive(Bytes data) = 0;
  virtual void transmitComplete(IoStatus status) = 0;

 protected:
  ~UartStreamClient() = default;
};

class UartStream {
 public:
  enum Property : u32 { kUartBaudRate = 0x200'0000, kPowerHoldDisabled = 0x200'0001 };

  constexpr UartStream(UartDevice& device, u32 rate) : device(device), rate_(rate) {}

  void init(RunLoop& run_loop, UartStreamClient& client);
  IoStatus setProperty(u32 key, u32 value);
  IoStatus getProperty(u32 key, u32* value) const;

  // Starts to send data. There can be only one write at a time. The data must stay valid until the client is notified
  // that it has been sent.
  IoStatus write(Bytes data, bool is_repeated = false);

  // These functions count the users of each direction. While a direction is open, the image does not idle, unless the
  // client has disabled that.
  void openReceive();
  void closeReceive();
  void openTransmit();
  void closeTransmit();  // aborts the current write, even if other users remain

  UartDevice& device;

 private:
  struct Direction {
    u8 users = 0;
    bool holds_power = false;
  };

  void trace_direction_switch(const Direction& direction, bool on) const;
  void open(Direction& direction, void (UartDevice::*start)());
  void close(Direction& direction, void (UartDevice::*stop)());
  void request_link_power(bool on);
  void configure(u32 rate, u32 option);
  void transmit();
  void finish(IoStatus status);
  void receive();

  UartStreamClient* client_ = nullptr;
  u32 rate_, option_ = 1;
  u32 power_users_ = 0;
  bool is_power_hold_disabled_ = false;
  Direction transmits_, receives_;

  RunLoopEventSource transmit_{}, receive_{};
  bool is_writing_ = false, is_repeated_ = false, is_reading_ = false;
  Bytes to_write_;
};
