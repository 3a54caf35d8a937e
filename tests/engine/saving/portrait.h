/*
 * Turns an object into text that tests can compare, by calling its getters through IDispatch.
 * portraitOf finds an interface that the object has and stores one entry for each getter it asks;
 * textOf renders the answers and goes back into portraitOf for objects within them. Connections
 * and tables are cut down to their names there, which ends the cycles. changeAll works the other
 * way and writes new values through the same member lists.
 */
#pragma once

#include <gtest/gtest.h>
#include <tvplatform/text.h>
#include <tvqe/query.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "core/collection.h"
#include "core/variants.h"

namespace tv {

// What an object answers to each of its getters, down to the objects that the answers are made of. A member that is
// new in an interface shows by itself.
using Portrait = std::map<std::string, std::string>;

// Declared ahead because addMembers needs it, while textOf itself leads back to addMembers through
// textOfObject.
inline std::string textOf(const VARIANT& value);

// Of the session, the state of a connection, or found out anew by whoever asks.
inline bool isForeign(std::string_view member) {
  static const std::set<std::string_view> names = {"_NewEnum",
                                                   "Session",
                                                   "State",
                                                   "CurrentDirectory",
                                                   "NativeConnectionPtr",
                                                   "LogonUIProperties",
                                                   "Tables",
                                                   "ChildConnections",
                                                   "ChildConnectionsNoLoad",
                                                   "ChildTables",
                                                   "HiddenFields"};
  return names.contains(member);
}

template <class Interface>
void addMembers(Portrait& portrait, IDispatch* object) {
  for (const dispatch::Member& member : dispatch::members<Interface>) {
    // Tables is passed over elsewhere, but an expression field's own tables are part of what it
    // holds.
    const bool isExpressionsTables = std::is_same_v<Interface, IQEExpressionField> && member.name == "Tables";
    // Invoke gets no arguments here, so getters with further parameters can't be asked.
    if (member.kind != dispatch::Kind::get || member.parameters.size() != 1) continue;
    if (isForeign(member.name) && !isExpressionsTables) continue;
    Variant value;
    DISPPARAMS none{};
    const HRESULT result = object->Invoke(member.id, GUID{}, 0, DISPATCH_PROPERTYGET, &none, &value, nullptr, nullptr);
    // A failure is an entry too, so a getter that fails on one object and answers on the other
    // shows as a difference.
    portrait[std::string(member.name)] = FAILED(result) ? "failure" : textOf(value);
  }
}

// The fold stops at the first interface that the object has, so the order of the list decides for
// an object with several. The portrait stays empty if it has none.
template <class... Interfaces>
Portrait portraitAs(IDispatch* object) {
  Portrait portrait;
  (void)((query<Interfaces>(object) && (addMembers<Interfaces>(portrait, object), true)) || ...);
  return portrait;
}

inline Portrait portraitOf(IDispatch* object) {
  return portraitAs<IQEParameter, IQEDatabaseField, IQEExpressionField, IQESummaryField, IQETable, IQEIndex,
                    IQEProperty, IQELink, IQEJoinNode, IQELinkNode, IQERangeInfoNode, IQESortField, IQETopNInfo,
                    IQEParameterValue, IQERangeValue, IQEQueryInfo, IQEQueryOptions, IQEQueryModifications,
                    IQEConnection>(object);
}

inline std::string textOfObject(IDispatch* object) {
  // These hold the objects that lead to them.
  if (const auto connection = query<IQEConnection>(object))
    return "connection " + toUtf8(ask(connection.get(), &IQEConnection::get_ServerName));
  if (const auto table = query<IQETable>(object)) return "table " + toUtf8(ask(table.get(), &IQETable::get_Name));

  std::string text;
  Variant items;
  DISPPARAMS none{};
  // An object that answers to DISPID_NEWENUM is shown as a list of its items, which gives "[]" for
  // an empty one.
  if (SUCCEEDED(object->Invoke(DISPID_NEWENUM, GUID{}, 0, DISPATCH_PROPERTYGET, &none, &items, nullptr, nullptr))) {
    const auto enumerator = query<IEnumVARIANT>(VariantGetInterface(items));
    Variant item;
    std::uint32_t fetched = 0;
    while (enumerator && enumerator->Next(1, &item, &fetched) == S_OK) {
      text += textOf(item) + ", ";
      // Next overwrites the variant without releasing what it held.
      item.clear();
    }
    return "[" + text + "]";
  }
  // The map is sorted by name, so equal objects give equal text.
  for (const auto& [name, value] : portraitOf(object)) text += name + "=" + value + "; ";
  return "{" + text + "}";
}

// The type number stands before a plain value, so a change of type shows as well: a VT_I4 of 1
// becomes "3:1" and a VT_I2 of 1 "2:1". A list of the VT_I4 values 1 and 2 becomes "(3:1, 3:2, )".
inline std::string textOf(const VARIANT& value) {
  if (VariantIsList(value)) {
    std::string text;
    for (const VARIANT& element : SafeArrayElements(VariantGetArray(value))) text += textOf(element) + ", ";
    return "(" + text + ")";
  }
  // Lists are dealt with above, so an array that gets here is shown as bytes.
  if (VariantIsArray(value)) return toUtf8(ByteArrayToHexString(value));
  if (VariantIsInterface(value)) {
    const auto object = query<IDispatch>(VariantGetInterface(value));
    return object ? textOfObject(object.get()) : "nothing";
  }
  return std::to_string(value.vt) + ":" + toUtf8(VariantToString(value));
}

// Gives each plain property of the object another value than it has.
template <class Interface>
void changeAll(Interface* object, const std::set<std::string_view>& except = {}) {
  for (const dispatch::Member& member : dispatch::members<Interface>) {
    if (member.kind != dispatch::Kind::put || except.contains(member.name)) continue;
    Variant value;
    DISPPARAMS none{};
    // The current value is the starting point, so that the new one differs from it.
    object->Invoke(member.id, GUID{}, 0, DISPATCH_PROPERTYGET, &none, &value, nullptr, nullptr);
    switch (member.parameters[0].type) {
      case VT_BOOL:
        value = Variant(value.boolVal == VARIANT_FALSE);
        break;
      case VT_I4:
      case VT_UI4:
        // Both integer types share these four bytes of the union, and the variant keeps its type:
        // 4 becomes 5.
        ++value.lVal;
        break;
      case VT_BSTR:
      case VT_VARIANT:
        // Each text becomes its member's own name, so two members that are mixed up on loading
        // differ.
        value = Variant(fromUtf8(member.name));
        break;
      default:
        continue;  // objects are for the test to choose
    }
    // COM wants the new value of a property as an argument named DISPID_PROPERTYPUT.
    std::int32_t target = DISPID_PROPERTYPUT;
    DISPPARAMS arguments{&value, &target, 1, 1};
    EXPECT_EQ(object->Invoke(member.id, GUID{}, 0, DISPATCH_PROPERTYPUT, &arguments, nullptr, nullptr, nullptr), S_OK)
        << member.name;
  }
}

}  // namespace tv
