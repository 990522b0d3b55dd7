// Puts the columns of a row in order without sorting: each sets a bit, and the bits are read from
// the left. That costs the same in whatever order they come.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

// The words stay the caller's. They have a bit for each column, and are all zero before and after.
class ColumnMarks {
 public:
  ColumnMarks(uint64_t* words, unsigned any_column)
      : words_(words), left_(any_column), right_(any_column) {}

  // Marks two columns, which may be the same.
  void mark(unsigned left, unsigned right) {
    words_[left / 64] |= uint64_t{1} << left % 64;
    words_[right / 64] |= uint64_t{1} << right % 64;
    left_ = std::min(left_, left);
    right_ = std::max(right_, right);
  }
  void mark(unsigned column) { mark(column, column); }

  // Calls visit(column) once for each marked column, from the left, and clears the marks.
  // Out of line, what `visit` captures would live in memory: small shapes lose a tenth by that.
  template <class Visit>
  [[gnu::always_inline]] void drain(Visit visit) {
    for (unsigned word = left_ / 64; word <= right_ / 64; ++word) {
      for (uint64_t set = std::exchange(words_[word], 0); set; set &= set - 1)
        visit(int(word * 64 + __builtin_ctzll(set)));
    }
  }

 private:
  uint64_t* words_;
  unsigned left_, right_;
};
