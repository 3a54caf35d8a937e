#include "session/stored_password.h"

#include <openssl/evp.h>
#include <tvplatform/text.h>

#include "archive/base64.h"
#include "archive/encryption.h"
#include "core/errors.h"
#include "driverkit/settings.h"

namespace tv {
namespace {

constexpr std::size_t nonceSize = 12;
constexpr std::size_t tagSize = 16;

std::optional<std::string> decipher(const CipherBlock& key, std::vector<std::byte> stored) {
  if (stored.size() < nonceSize + tagSize) return std::nullopt;
  auto* const nonce = reinterpret_cast<unsigned char*>(stored.data());
  auto* const tag = nonce + stored.size() - tagSize;
  std::string text(stored.size() - nonceSize - tagSize, '\0');
  auto* const target = reinterpret_cast<unsigned char*>(text.data());
  int size = 0;
  const CipherContext context(EVP_CIPHER_CTX_new());
  const bool isGenuine =
      context &&
      EVP_DecryptInit_ex(context.get(), EVP_aes_128_gcm(), nullptr, reinterpret_cast<const unsigned char*>(key.data()),
                         nonce) == 1 &&
      EVP_DecryptUpdate(context.get(), target, &size, nonce + nonceSize, static_cast<int>(text.size())) == 1 &&
      EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, tagSize, tag) == 1 &&
      EVP_DecryptFinal_ex(context.get(), target + size, &size) == 1;
  return isGenuine ? std::optional(std::move(text)) : std::nullopt;
}

}  // namespace

std::optional<std::u16string> decipherStoredPassword(std::u16string_view stored) {
  const auto key = parseCipherKey(ReadDatabaseRegistryValue(settingsKey, u"QueryEngine", u"StoredPasswordKey", 256));
  if (!key) return std::nullopt;
  try {
    const auto text = decipher(*key, Base64Decode(stored));
    return text ? std::optional(fromUtf8(*text)) : std::nullopt;
  } catch (const QEException&) {
    return std::nullopt;  // no base64
  }
}

}  // namespace tv
