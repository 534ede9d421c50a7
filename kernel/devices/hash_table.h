// A hash table from u64 to u64 with chained buckets. Lookups in a read-only table take no lock, even in interrupt handlers.
#pragma once
#include "kernel/scheduler/spinlock.h"

struct _ksq_hash_table {
  struct Node {
    u64 key;
    u64 value;
    Node* next;
    Node* previous;
  };
  struct Bucket {
    Node* first;
    Node* last;
  };
  u32 read_only;
  _ksq_spinlock lock;
  u32 bucket_count;
  u32 (*hash)(u64 key);  // null: uses the low 32 bits of the key
  Bucket* buckets;
};

KSQ_status _ksq_hash_table_init(_ksq_hash_table* table, u32 buckets, u32 (*hash)(u64));
KSQ_status _ksq_hash_table_insert(_ksq_hash_table* table, u64 key, u64 value);
KSQ_status _ksq_hash_table_lookup(_ksq_hash_table* table, u64 key, u64* value);

inline _ksq_hash_table::Bucket& _ksq_hash_table_bucket(const _ksq_hash_table* table, u64 key) {
  const u32 hash = table->hash ? table->hash(key) : static_cast<u32>(key);
  return table->buckets[hash % table->bucket_count];
}

// Returns the key's node, or null. Interrupts must be masked unless the table is read-only.
inline _ksq_hash_table::Node* _ksq_hash_table_find(const _ksq_hash_table* table, u64 key) {
  _ksq_hash_table::Node* node = _ksq_hash_table_bucket(table, key).first;
  while (node && node->key != key) node = node->next;
  return node;
}
