// Walks rows a register at a time, for work that treats all channels alike.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/lanes.h"

// The same bytes of any row: 16, or at the row's end as many as are left.
struct ByteBlock {
  static constexpr size_t full_size = sizeof(U8x16);

  size_t offset, size;

  U8x16 read(const uint8_t* row) const { return load_bytes<U8x16>(row + offset, int(size)); }
  void write(uint8_t* row, U8x16 bytes) const { store_bytes(row + offset, int(size), bytes); }
};

// Flattened, so that the loop knows its blocks to be full.
template <class Step>
[[gnu::flatten]] void for_each_byte_block(size_t row_size, Step step) {
  size_t offset = 0;
  for (; offset + ByteBlock::full_size <= row_size; offset += ByteBlock::full_size)
    step(ByteBlock{offset, ByteBlock::full_size});
  if (offset < row_size) step(ByteBlock{offset, row_size - offset});
}
