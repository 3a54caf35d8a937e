#pragma once

#include <openssl/crypto.h>

#include <string_view>
#include <utility>
#include <vector>

namespace tv {

// A password that doesn't stay in memory once it is replaced or dropped.
class SecretText {
 public:
  SecretText() = default;
  explicit SecretText(std::u16string_view text) : text_(text.begin(), text.end()) {}
  SecretText(const SecretText&) = default;
  SecretText(SecretText&& other) noexcept : text_(std::move(other.text_)) {}
  SecretText& operator=(SecretText other) noexcept {
    text_.swap(other.text_);
    return *this;
  }
  ~SecretText() { OPENSSL_cleanse(text_.data(), text_.size() * sizeof(char16_t)); }

  std::u16string_view view() const { return {text_.data(), text_.size()}; }

 private:
  std::vector<char16_t> text_;  // unlike a string, it leaves no copy behind where it is moved from
};

}  // namespace tv
