// Numbers that the display publishes in the host's registry. When the host's driver starts, it receives all of them,
// and then every change.
#pragma once
#include <vector>

#include "common/types.h"

class PublishedProperties {
 public:
  // `name` is not copied and must stay valid.
  void set(const char* name, u32 value) { set({name, value, false}); }
  void set_boolean(const char* name, bool value) { set({name, value, true}); }
  void remove(const char* name);
  void publish_all();  // called when the host's driver has started
  void flush();        // called when the host is awake again
  // Returns whether changes are held back, because the host is asleep and must not be woken.
  bool (*holds_changes)() = [] { return false; };

 private:
  struct Entry {
    const char* name;
    u32 value;
    bool is_boolean;
    bool is_sent = false;
  };
  void set(Entry entry);
  void erase_entry(const char* name);
  bool can_publish() const;

  std::vector<Entry> entries_;  // in the order of their last changes
};
