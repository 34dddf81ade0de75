// An array of numbers for millions of entries. resize() leaves new elements unset, so the threads
// that fill them are the first to touch the memory, and large arrays ask for huge pages: touching a
// page for the first time can cost more than filling it.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include <sys/mman.h>

namespace korvel::index {

template <typename T>
class LargeArrayAllocator {
 public:
  using value_type = T;

  LargeArrayAllocator() = default;
  template <typename U>
  LargeArrayAllocator(const LargeArrayAllocator<U>&) {}

  T* allocate(size_t count) {
    const size_t bytes = count * sizeof(T);
    if (bytes < HUGE_PAGES_FROM) return std::allocator<T>().allocate(count);
    void* const memory =
        std::aligned_alloc(HUGE_PAGE_BYTES, (bytes + HUGE_PAGE_BYTES - 1) & ~(HUGE_PAGE_BYTES - 1));
    if (memory == nullptr) throw std::bad_alloc();
    madvise(memory, bytes, MADV_HUGEPAGE);  // a hint; ordinary pages do as well
    return static_cast<T*>(memory);
  }
  void deallocate(T* memory, size_t count) {
    if (count * sizeof(T) < HUGE_PAGES_FROM) {
      std::allocator<T>().deallocate(memory, count);
    } else {
      std::free(memory);
    }
  }

  template <typename U>
  void construct(U* at) {
    ::new (static_cast<void*>(at)) U;
  }
  template <typename U, typename... Arguments>
  void construct(U* at, Arguments&&... arguments) {
    ::new (static_cast<void*>(at)) U(std::forward<Arguments>(arguments)...);
  }

  friend bool operator==(const LargeArrayAllocator&, const LargeArrayAllocator&) { return true; }

 private:
  static constexpr size_t HUGE_PAGE_BYTES = size_t{1} << 21;
  static constexpr size_t HUGE_PAGES_FROM = 2 * HUGE_PAGE_BYTES;
};

using LargeArray = std::vector<uint32_t, LargeArrayAllocator<uint32_t>>;

}  // namespace korvel::index
