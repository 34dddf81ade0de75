#include "peladb/table/held_block.h"

#include <algorithm>
#include <array>
#include <new>

#include "peladb/common/striped.h"

namespace peladb {

namespace {

// So that the memory of one block mostly serves the next, which is a few bytes longer or shorter.
constexpr uint32_t CAPACITY_STEP = 128;

// A point read pins one or two blocks, a scan two for each of its sources.
constexpr size_t PINS_PER_STRIPE = 256;
constexpr size_t PIN_ATTEMPTS_MAX = 32;

struct alignas(STRIPE_ALIGNMENT) PinStripe {
  std::array<std::atomic<const Block*>, PINS_PER_STRIPE> slots{};
};

// For all caches of the process, so that letting go of a pin never depends on one of them.
constinit std::array<PinStripe, STRIPES> pin_stripes;

}  // namespace

Block::Owner Block::allocate(uint32_t size) {
  const uint32_t spare_bytes = -size % CAPACITY_STEP;
  void* const memory = ::operator new(sizeof(Block) + size + spare_bytes);
  return Owner(new (memory) Block{.size = size, .spare_bytes = spare_bytes});
}

Block::Owner Block::copy_of(const Block& block) {
  Owner copy = allocate(block.size);
  block.view().copy(copy->bytes(), block.size);
  return copy;
}

HeldBlock HeldBlock::pin(Block* block) {
  thread_local size_t last_used = 0;  // and mostly free again by now
  auto& slots = pin_stripes[thread_stripe()].slots;
  HeldBlock held;
  for (size_t attempt = 0; attempt < PIN_ATTEMPTS_MAX; ++attempt) {
    std::atomic<const Block*>& slot = slots[last_used];
    const Block* free = nullptr;
    if (slot.load(std::memory_order_relaxed) == free && slot.compare_exchange_strong(free, block)) {
      held.block_ = block;
      held.pin_ = &slot;
      break;
    }
    last_used = (last_used + 1) % PINS_PER_STRIPE;
  }
  return held;
}

std::vector<const Block*> HeldBlock::pinned_blocks() {
  std::vector<const Block*> blocks;
  for (const PinStripe& stripe : pin_stripes) {
    for (const auto& slot : stripe.slots) {
      if (const Block* const block = slot.load()) blocks.push_back(block);
    }
  }
  std::ranges::sort(blocks);
  return blocks;
}

}  // namespace peladb
