#include "ODBC/Driver/HandleMap.h"

#include <array>
#include <cstdint>
#include <list>
#include <map>
#include <mutex>

#include "Support/Tools/NeverDestroyed.h"

namespace Kovra::ODBC::HandleMap {

namespace {

// Hands out the handle values 1, 2, 3 and so on. Returned values are reused, oldest first, and the numbering
// restarts when no value is in use.
class HandleGenerator {
 public:
  std::uint32_t GetNextHandle() {
    const std::lock_guard lock(m_lock);
    std::uint32_t value = m_highest + 1;
    if (!m_free.empty()) {
      value = m_free.front();
      m_free.pop_front();
    } else if (value == 0) {
      kErrors.tooManyHandles.Throw();
    } else {
      m_highest = value;
    }
    ++m_usedCount;
    return value;
  }

  void ReturnHandle(std::uint32_t value) {
    const std::lock_guard lock(m_lock);
    if (--m_usedCount == 0) {
      m_free.clear();
      m_highest = 0;
    } else {
      m_free.push_back(value);
    }
  }

 private:
  std::mutex m_lock;
  std::list<std::uint32_t> m_free;
  std::uint32_t m_highest = 0;
  std::uint32_t m_usedCount = 0;
};

// One part of the map. Every call looks up its handle, so the map is split to reduce lock contention. With a
// single lock and eight threads, a short call takes four times as long.
struct alignas(64) Shard {
  std::mutex lock;
  std::map<std::uintptr_t, std::weak_ptr<HandleObject>> objects;
};

NeverDestroyed<HandleGenerator> s_generator;
NeverDestroyed<std::array<Shard, 64>> s_shards;

// The last successful lookup of a thread. Applications usually make many calls on the same handle, and this
// cache serves them without a lock or a search.
struct LookupCache {
  ~LookupCache();

  SQLSMALLINT type = 0;
  SQLHANDLE handle = nullptr;
  std::weak_ptr<HandleObject> object;
};
// Reading a thread-local pointer is cheaper than reading a thread-local object that needs an initialization
// check.
constinit thread_local LookupCache* t_cache = nullptr;
// Set once the cache has been destroyed. The application may still call the driver while its thread ends.
constinit thread_local bool t_isThreadEnding = false;
LookupCache::~LookupCache() {
  t_cache = nullptr;
  t_isThreadEnding = true;
}

void CacheLookup(SQLSMALLINT type, SQLHANDLE handle, const std::weak_ptr<HandleObject>& object) {
  if (t_isThreadEnding) return;
  thread_local LookupCache cache;
  cache.type = type;
  cache.handle = handle;
  cache.object = object;
  t_cache = &cache;
}

std::uintptr_t GetValue(SQLHANDLE handle) { return reinterpret_cast<std::uintptr_t>(handle); }
Shard& GetShard(SQLHANDLE handle) { return (*s_shards)[GetValue(handle) % s_shards->size()]; }

}  // namespace

SQLHANDLE TakeHandle() { return reinterpret_cast<SQLHANDLE>(std::uintptr_t{s_generator->GetNextHandle()}); }

void ReturnHandle(SQLHANDLE handle) {
  Unregister(handle);
  s_generator->ReturnHandle(static_cast<std::uint32_t>(GetValue(handle)));
}

void Register(const std::shared_ptr<HandleObject>& object) {
  Shard& shard = GetShard(object->GetHandle());
  const std::lock_guard lock(shard.lock);
  shard.objects[GetValue(object->GetHandle())] = object;
  object->SetRegistered(true);
}

void Unregister(SQLHANDLE handle) {
  // Declared before the lock, so that the object is never destroyed under the lock.
  std::shared_ptr<HandleObject> object;
  Shard& shard = GetShard(handle);
  const std::lock_guard lock(shard.lock);
  const auto entry = shard.objects.find(GetValue(handle));
  if (entry == shard.objects.end()) return;
  object = entry->second.lock();
  if (object) object->SetRegistered(false);
  shard.objects.erase(entry);
}

// The slow path of Lookup. It is not inlined, so that the fast path stays short.
[[gnu::noinline]] static std::shared_ptr<HandleObject> Search(SQLSMALLINT type, SQLHANDLE handle) {
  std::shared_ptr<HandleObject> object;
  {
    Shard& shard = GetShard(handle);
    const std::lock_guard lock(shard.lock);
    const auto entry = shard.objects.find(GetValue(handle));
    if (entry == shard.objects.end()) return nullptr;
    object = entry->second.lock();
    if (!object || object->GetHandleType() != type) return nullptr;
    CacheLookup(type, handle, entry->second);
  }
  return object;
}

std::shared_ptr<HandleObject> Lookup(SQLSMALLINT type, SQLHANDLE handle) {
  const LookupCache* const cache = t_cache;
  if (cache && cache->handle == handle && cache->type == type) [[likely]] {
    std::shared_ptr<HandleObject> object = cache->object.lock();
    if (object && object->IsRegistered()) [[likely]]
      return object;
  }
  return Search(type, handle);  // the handle value may have been reused for another object
}

}  // namespace Kovra::ODBC::HandleMap
