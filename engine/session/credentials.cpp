#include "session/credentials.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "core/getters.h"
#include "core/variants.h"
#include "driverkit/logon_names.h"
#include "driverkit/secrets.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"

namespace tv {
namespace {

// The same property object then belongs to both lists.
void replaceProperty(IQEProperties* properties, IQEProperty* property) {
  const Variant name(ask(property, &IQEProperty::get_Name));
  ComPtr<IQEProperty> former;
  if (SUCCEEDED(properties->get_Item(name, former.put()))) ThrowIfFailed(properties->Remove(name));
  ThrowIfFailed(properties->Add(property));
}

bool isNamed(const ComPtr<IQEProperty>& property, std::u16string_view keyword) {
  return equalNoCase(logonKeyword(ask(property.get(), &IQEProperty::get_Name)), keyword);
}

bool isPassword(const ComPtr<IQEProperty>& property) {
  return isPasswordName(ask(property.get(), &IQEProperty::get_Name));
}

// A password that has lost its value, as in a file, is none.
bool holdsSecret(const ComPtr<IQEProperty>& property) {
  const std::int32_t attributes = ask(property.get(), &IQEProperty::get_Attributes);
  const auto own = engineObject<CQEProperty>(property.get());
  const std::u16string text = VariantToString(own ? own->value() : ask(property.get(), &IQEProperty::get_Value));
  if (attributes & QEPropAttribute_Password) return !text.empty() && !(attributes & QEPropAttribute_ReadOnlyValue);
  return withoutSecrets(ask(property.get(), &IQEProperty::get_Name), text) != text;
}

bool isWholeLogon(const ComPtr<IQEProperty>& property) { return isNamed(property, wholeLogon); }

// The user, and texts that may name one. Of several, drivers take the last.
std::u16string userIn(const std::vector<ComPtr<IQEProperty>>& properties) {
  std::u16string user;
  for (const auto& property : properties) {
    const std::u16string text = VariantToString(ask(property.get(), &IQEProperty::get_Value));
    if (!text.empty() && isNamed(property, u"UID")) user = text;
    else if (isWholeLogon(property)) user += withoutSecrets(wholeLogon, text);
  }
  return user;
}

// For the next user's. The former object may belong to another connection, too, which keeps its password.
ComPtr<CQEProperty> emptyPassword(IQEProperty* former, const SessionLink& session) {
  auto password = make<CQEProperty>(session, ask(former, &IQEProperty::get_Name), QEStringValue);
  password->setUp(ask(former, &IQEProperty::get_LocalizedName), ask(former, &IQEProperty::get_Description), {},
                  QEPropAttribute_Password);
  return password;
}

}  // namespace

void copyCredentials(IQEConnection* from, CQEConnection& to) {
  const auto source = logonPropertiesOf(*from);
  const ComPtr<CQEProperties> target(&to.logonProperties());
  auto credentials = itemsOf<IQEProperty>(source.get());
  std::erase_if(credentials, [&](const auto& property) {
    return !holdsSecret(property) && !isNamed(property, u"UID") && !isPassword(property) && !isWholeLogon(property);
  });
  if (std::ranges::any_of(credentials, holdsSecret)) {
    std::erase_if(credentials, [](const auto& property) { return isPassword(property) && !holdsSecret(property); });
  } else {
    // The password that is there serves only the user that it was given for. A whole logon may name that one, too.
    const std::u16string user = userIn(credentials);
    const auto former = itemsOf<IQEProperty>(target.get());
    if (user.empty() || user == userIn(former)) return;
    if (std::ranges::none_of(credentials, isWholeLogon) && std::ranges::none_of(former, isWholeLogon))
      for (const auto& property : former)
        if (isPassword(property))
          replaceProperty(target.get(), emptyPassword(property.get(), SessionLink::weak(&to.owner())).get());
  }

  // Secrets go first, but not past a text that may hold others.
  const auto behindTexts = std::ranges::find_if(credentials.rbegin(), credentials.rend(), isWholeLogon).base();
  std::stable_partition(behindTexts, credentials.end(), holdsSecret);
  for (const auto& property : credentials) replaceProperty(target.get(), property.get());
}

}  // namespace tv
