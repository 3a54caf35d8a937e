/*
 * Implements Next, Skip, Reset and Clone once for COM enumerators of any element type. Each
 * enumerator has its own position, while a clone shares the vector, so cloning copies no items.
 * The position stays within the list, so the subtractions from its size can't wrap.
 */
#pragma once

#include <tvplatform/object.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "result_of.h"

namespace tv {

// The enumerators of all kinds: walks a list that never changes and that its copies share. Traits
// give the element that callers receive as Out, handOut(item), which may throw, and discard(out).
template <class Interface, class Item, class Traits>
class ListEnumerator final : public ComObject<Interface> {
 public:
  using Out = typename Traits::Out;

  using List = std::shared_ptr<const std::vector<Item>>;

  explicit ListEnumerator(std::vector<Item> items)
      : ListEnumerator(std::make_shared<const std::vector<Item>>(std::move(items)), 0) {}
  ListEnumerator(List items, std::size_t position) : items_(std::move(items)), position_(position) {}

  HRESULT Next(std::uint32_t count, Out* elements, std::uint32_t* fetched) override {
    if (fetched) *fetched = 0;
    // Without fetched the caller can't learn how many elements came, so that is allowed only when
    // asking for one.
    if (!elements || (!fetched && count != 1)) return E_POINTER;
    const std::size_t available = std::min<std::size_t>(count, items_->size() - position_);
    std::size_t done = 0;
    const HRESULT result = resultOf([&] {
      for (; done < available; ++done) elements[done] = Traits::handOut((*items_)[position_ + done]);
    });
    // All or nothing: what was handed out is discarded again and the position stays, so the caller
    // owns nothing and can repeat the call.
    if (FAILED(result)) {
      while (done > 0) Traits::discard(elements[--done]);
      return result;
    }
    position_ += available;
    if (fetched) *fetched = static_cast<std::uint32_t>(available);
    // With five items and position 3, asking for four gives two and S_FALSE.
    return available == count ? S_OK : S_FALSE;
  }

  HRESULT Skip(std::uint32_t count) override {
    const std::size_t available = std::min<std::size_t>(count, items_->size() - position_);
    position_ += available;
    return available == count ? S_OK : S_FALSE;
  }

  HRESULT Reset() override {
    position_ = 0;
    return S_OK;
  }

  HRESULT Clone(Interface** copy) override {
    if (!copy) return E_POINTER;
    *copy = nullptr;
    return resultOf([&] { *copy = make<ListEnumerator>(items_, position_).detach(); });
  }

 private:
  const List items_;
  std::size_t position_;
};

}  // namespace tv
