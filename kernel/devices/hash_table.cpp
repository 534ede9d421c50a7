#include "kernel/devices/hash_table.h"

#include "kernel/memory/malloc.h"

namespace {
using Node = _ksq_hash_table::Node;
using Bucket = _ksq_hash_table::Bucket;

bool replace(const _ksq_hash_table* table, u64 key, u64 value) {
  Node* const node = _ksq_hash_table_find(table, key);
  if (node) node->value = value;
  return node;
}

void append(const _ksq_hash_table* table, Node* node) {
  Bucket& bucket = _ksq_hash_table_bucket(table, node->key);
  node->next = nullptr;
  node->previous = bucket.last;
  Node*& link = bucket.last ? bucket.last->next : bucket.first;
  link = node;
  bucket.last = node;
}
}  // namespace

KSQ_status _ksq_hash_table_init(_ksq_hash_table* table, u32 buckets, u32 (*hash)(u64)) {
  *table = {.bucket_count = buckets, .hash = hash};
  table->buckets = static_cast<Bucket*>(calloc(buckets, sizeof(Bucket)));
  return table->buckets ? KSQ_ST_OK : KSQ_ST_NO_MEMORY;
}

KSQ_status _ksq_hash_table_insert(_ksq_hash_table* table, u64 key, u64 value) {
  if (table->read_only) return KSQ_ST_BAD_STATE;
  {
    const SpinlockGuard lock(table->lock);
    if (replace(table, key, value)) return KSQ_ST_OK;
  }
  Node* node = static_cast<Node*>(malloc(sizeof(Node)));
  if (!node) return KSQ_ST_NO_MEMORY;
  node->key = key;
  node->value = value;
  {
    const SpinlockGuard lock(table->lock);
    if (!replace(table, key, value)) {  // unless another thread has added the key meanwhile
      append(table, node);
      return KSQ_ST_OK;
    }
  }
  free(node);
  return KSQ_ST_OK;
}

KSQ_status _ksq_hash_table_lookup(_ksq_hash_table* table, u64 key, u64* value) {
  const auto look = [&] {
    const Node* const node = _ksq_hash_table_find(table, key);
    if (node) *value = node->value;
    return node ? KSQ_ST_OK : KSQ_ST_NOT_FOUND;
  };
  if (table->read_only) return look();
  const SpinlockGuard lock(table->lock);
  return look();
}
