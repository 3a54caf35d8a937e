/*
 * Provides the Global memory functions on top of malloc, with a table of the live blocks and their
 * sizes. GlobalAlloc enters a block and GlobalFree takes it out; the other functions only look it
 * up, so an unknown handle gives a failure value and is never dereferenced. The mutex guards the
 * table, not what the blocks contain.
 */
#include <tvplatform/memory.h>
#include <tvplatform/process_wide.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <unordered_map>

// A handle is the address of its block: blocks never move, so locking one only checks the handle.
namespace {

class Blocks {
 public:
  void add(HGLOBAL block, std::size_t size) {
    const std::lock_guard lock(mutex_);
    sizes_[key(block)] = size;
  }
  std::optional<std::size_t> size(HGLOBAL block) const {
    const std::lock_guard lock(mutex_);
    const auto found = sizes_.find(key(block));
    return found == sizes_.end() ? std::nullopt : std::optional(found->second);
  }
  bool remove(HGLOBAL block) {
    const std::lock_guard lock(mutex_);
    return sizes_.erase(key(block)) > 0;
  }

 private:
  // Inverted, so that a leak checker doesn't take this table for an owner of the blocks.
  static std::uintptr_t key(HGLOBAL block) { return ~reinterpret_cast<std::uintptr_t>(block); }

  mutable std::mutex mutex_;
  std::unordered_map<std::uintptr_t, std::size_t> sizes_;
};

Blocks& blocks() { return tv::processWide<Blocks>(); }

}  // namespace

HGLOBAL GlobalAlloc(std::uint32_t flags, std::size_t size) {
  // malloc(0) may return null, which would look like a failure. The table keeps the size asked
  // for, so GlobalSize still gives 0.
  const std::size_t allocated = std::max<std::size_t>(size, 1);
  HGLOBAL block = flags & GMEM_ZEROINIT ? std::calloc(allocated, 1) : std::malloc(allocated);
  if (!block) return nullptr;
  try {
    blocks().add(block, size);
  } catch (const std::bad_alloc&) {
    std::free(block);
    return nullptr;
  }
  return block;
}

void* GlobalLock(HGLOBAL block) { return blocks().size(block) ? block : nullptr; }

// Locks aren't counted, so this is true for a live block however often it is called.
bool GlobalUnlock(HGLOBAL block) { return blocks().size(block).has_value(); }

std::size_t GlobalSize(HGLOBAL block) { return blocks().size(block).value_or(0); }

std::uint32_t GlobalFlags(HGLOBAL block) { return blocks().size(block) ? 0 : GMEM_INVALID_HANDLE; }

HGLOBAL GlobalFree(HGLOBAL block) {
  // The entry goes first: after free, another thread could get the same address and lose its new
  // entry here. A handle freed twice is just returned.
  if (!blocks().remove(block)) return block;
  std::free(block);
  return nullptr;
}
