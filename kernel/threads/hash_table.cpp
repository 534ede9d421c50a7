#include "kernel/threads/hash_table.h"

#include "kernel/memory/malloc.h"

namespace {
using Node = _ksq_hash_table::Node;
using Bucket = _ksq_hash_table::Bucket;

Bucket& bucket_of(const _ksq_hash_table* table, u64 key) {
  const u32 hash = table->hash ? table->hash(key) : static_cast<u32>(key);
  return table->buckets[hash % table->bucket_count];
}

Node* find(const Bucket& bucket, u64 key) {
  Node* node = bucket.first;
  while (node && node->key != key) node = node->next;
  return node;
}

bool replace(const Bucket& bucket, u64 key, u64 value) {
  Node* const node = find(bucket, key);
  if (node) node->value = value;
  return node;
}

void append(Bucket& bucket, Node* node) {
  node->next = nullptr;
  node->previous = bucket.last;
  (bucket.last ? bucket.last->next : bucket.first) = node;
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
  Bucket& bucket = bucket_of(table, key);
  {
    const SpinlockGuard lock(table->lock);
    if (replace(bucket, key, value)) return KSQ_ST_OK;
  }
  Node* node = static_cast<Node*>(malloc(sizeof(Node)));
  if (!node) return KSQ_ST_NO_MEMORY;
  node->key = key;
  node->value = value;
  {
    const SpinlockGuard lock(table->lock);
    if (!replace(bucket, key, value)) {  // nobody else added the key meanwhile
      append(bucket, node);
      return KSQ_ST_OK;
    }
  }
  free(node);
  return KSQ_ST_OK;
}

KSQ_status _ksq_hash_table_lookup(_ksq_hash_table* table, u64 key, u64* value) {
  const auto look = [&] {
    const Node* const node = find(bucket_of(table, key), key);
    if (node) *value = node->value;
    return node ? KSQ_ST_OK : KSQ_ST_NOT_FOUND;
  };
  if (table->read_only) return look();
  const SpinlockGuard lock(table->lock);
  return look();
}
