// Memory that reports exhaustion as false: no exception may reach the host.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

// Room for plain values, aligned to a cache line. It only grows, so that it can be used again.
template <class T>
class Buffer {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  Buffer() = default;
  Buffer(Buffer&& other) noexcept { *this = std::move(other); }
  Buffer& operator=(Buffer&& other) noexcept {
    std::swap(values_, other.values_);
    std::swap(capacity_, other.capacity_);
    return *this;
  }
  ~Buffer() { operator delete(values_, alignment); }

  // Growing loses the contents; failing keeps them.
  [[nodiscard]] bool reserve(size_t count) {
    if (count <= capacity_) return true;
    if (count > PTRDIFF_MAX / sizeof(T)) return false;
    void* grown = operator new(count * sizeof(T), alignment, std::nothrow);
    if (!grown) return false;
    operator delete(std::exchange(values_, static_cast<T*>(grown)), alignment);
    capacity_ = count;
    return true;
  }

  [[nodiscard]] bool reserve_zeros(size_t count) {
    if (!reserve(count)) return false;
    std::fill_n(values_, count, T{});
    return true;
  }

  T* data() const { return values_; }
  T& operator[](size_t index) const { return values_[index]; }
  size_t capacity() const { return capacity_; }

 private:
  static constexpr std::align_val_t alignment{64};
  T* values_ = nullptr;
  size_t capacity_ = 0;
};

// Null when memory is exhausted.
template <class T, class... Arguments>
std::unique_ptr<T> try_make(Arguments&&... arguments) {
  return std::unique_ptr<T>(new (std::nothrow) T(std::forward<Arguments>(arguments)...));
}

// What the interface's Destroy does: ends an object, and frees it if bit 0 of the flags is set.
template <class T>
void destroy(T* object, uint32_t flags) {
  flags & 1 ? delete object : object->~T();
}

// Runs a step that grows a container, and tells whether it could.
template <class Step>
[[nodiscard]] bool try_grow(Step&& step) noexcept {
  try {
    step();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

constexpr size_t round_up(size_t size, size_t unit) { return (size + unit - 1) / unit * unit; }
