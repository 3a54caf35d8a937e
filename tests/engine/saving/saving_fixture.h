/*
 * Saves objects of the test's session to one temporary file and loads them into a second session,
 * so that an original and its loaded counterpart are never the same object. Save IDs join the two
 * sides: loaded() asks the saver for the original's ID and the loader for the object under it. So
 * neither SaveFinished() nor LoadFinished() may come between a round trip and its lookups.
 */
#pragma once

#include <tvplatform/text.h>

#include <fstream>

#include "archive/saved_data.h"
#include "engine/opening/opening_fixture.h"
#include "saving/cqe_session_loader.h"
#include "saving/cqe_session_saver.h"
#include "temporary_directory.h"

namespace tv {

// Saves from the test's session, and loads into another one.
struct SavingTest : OpeningTest {
  SavingTest() {
    ComPtr<IQESessionSaver> newSaver;
    EXPECT_EQ(session->CreateSessionSaver(newSaver.put()), S_OK);
    saver = newSaver;
    saver->put_FileName(Bstr(file).get());
    enterNewSession();
  }

  void enterNewSession() {
    loader.reset();
    otherSession = make<CQESession>();
    ComPtr<IQEProperties> properties;
    ComPtr<IQEProperty> searchPath;
    otherSession->get_Properties(properties.put());
    properties->get_Item(Variant(u"DLL Search Path"), searchPath.put());
    // Without this the new session wouldn't know where the test's driver lies when a loaded
    // connection opens.
    searchPath->put_Value(Variant(driver.searchPath()));
    EXPECT_EQ(otherSession->CreateSessionLoader(loader.put()), S_OK);
    loader->put_FileName(Bstr(file).get());
  }

  template <class Object>
  HRESULT save(const ComPtr<Object>& object, QESaveOptionEnum options = QESave_Default) {
    // Save refuses to run again until the former run is finished. Finishing it here, not after
    // saving, keeps the new IDs available to idOf().
    saver->SaveFinished();
    return saver->Save(Variant(static_cast<IDispatch*>(object.get())), format, options);
  }
  HRESULT saveAll(std::initializer_list<IDispatch*> objects) {
    SafeArray array(VT_DISPATCH, static_cast<std::uint32_t>(objects.size()));
    auto* next = ArrayAccess<IDispatch*>(array.get()).data();
    // The array releases its elements when it is destroyed, so each needs a reference of its own,
    // which detach() hands over.
    for (IDispatch* object : objects) *next++ = ComPtr<IDispatch>(object).detach();
    saver->SaveFinished();
    return saver->Save(Variant(std::move(array), VT_DISPATCH), format, QESave_Default);
  }
  std::int32_t idOf(IUnknown* object) {
    std::int32_t id = 0;
    // No object is found under 0, so it can stand for an object without an ID.
    return SUCCEEDED(saver->GetSaveIDForObject(object, &id)) ? id : 0;
  }
  HRESULT load() {
    loader->LoadFinished();
    return loader->Load(format);
  }
  // The loaded object that was saved as this one.
  template <class Interface, class Object>
  ComPtr<Interface> loaded(const ComPtr<Object>& object) {
    ComPtr<IUnknown> found;
    loader->GetObjectForSaveID(idOf(static_cast<IDispatch*>(object.get())), found.put());
    return query<Interface>(found);
  }
  // The same in a new session.
  template <class Interface, class Object>
  ComPtr<Interface> reloaded(const ComPtr<Object>& object, QESaveOptionEnum options = QESave_Default) {
    enterNewSession();
    EXPECT_EQ(save(object, options), S_OK) << toUtf8(errorText());
    EXPECT_EQ(load(), S_OK);
    return loaded<Interface>(object);
  }
  std::string savedBytes() const {
    std::ifstream stream(directory.path() / "saved", std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }

  TemporaryDirectory directory;
  // Uses directory, which must therefore be declared before it.
  const std::u16string file = fromUtf8((directory.path() / "saved").string());
  QESaveFormatEnum format = QESaveFormat_Tslv;
  ComPtr<IQESessionSaver> saver;
  ComPtr<CQESession> otherSession;
  ComPtr<IQESessionLoader> loader;
};

}  // namespace tv
