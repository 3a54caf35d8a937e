#pragma once

#include <tvqe/rowset.h>

// By default a table is saved with its parameters, and with only those fields and indexes that the saved objects refer
// to. The table of a command keeps all its fields.
enum QESaveOptionEnum : std::int32_t {
  QESave_Default = 0,
  QESave_CompleteTableInfo = 1,
};

// What an object that can be saved answers. Only a session saver calls PrepareToSave and SaveObject. An offline object
// was described by a file or by the host, not by its source.
struct IQEPersist : IUnknown {
  static constexpr GUID iid = tv::guid("7B1A9771-998A-11D4-AACA-00D0B75DB31F");

  virtual HRESULT PrepareToSave(std::uint64_t saveState) = 0;
  virtual HRESULT SaveObject(std::uint64_t saveState) = 0;
  virtual HRESULT get_IsOffline(VARIANT_BOOL* isOffline) = 0;
  virtual HRESULT put_IsOffline(VARIANT_BOOL isOffline) = 0;
};

// Objects of any kind.
struct IQEObjects : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("1AAB8B56-0D19-4FF7-9F93-7B1EAE134C21");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(std::int32_t index, IQEBase** object) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;

  using Members = tv::Members<&IQEObjects::get__NewEnum, &IQEObjects::get_Item, &IQEObjects::get_Count>;
};

// Writes objects, with everything that they refer to, into a file or an IStream: whichever was set last.
// Rows aren't saved this way (see IQERowset::Encapsulate), and passwords are left out.
struct IQESessionSaver : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E60-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get_FileName(BSTR* name) = 0;
  virtual HRESULT put_FileName(BSTR name) = 0;
  virtual HRESULT get_Stream(IUnknown** stream) = 0;
  virtual HRESULT put_Stream(IUnknown* stream) = 0;
  // One object or an array of them. Call SaveFinished before the next Save.
  virtual HRESULT Save(VARIANT objects, QESaveFormatEnum format, QESaveOptionEnum options) = 0;
  virtual HRESULT SaveFinished() = 0;
  // The number by which GetObjectForSaveID finds the object after loading. Ask between Save and SaveFinished.
  virtual HRESULT GetSaveIDForObject(IUnknown* object, std::int32_t* saveId) = 0;

  using Members =
      tv::Members<&IQESessionSaver::get_FileName, &IQESessionSaver::put_FileName, &IQESessionSaver::get_Stream,
                  &IQESessionSaver::put_Stream, tv::optional(1), &IQESessionSaver::Save, &IQESessionSaver::SaveFinished,
                  &IQESessionSaver::GetSaveIDForObject>;
};

// Makes the saved objects again, in the loader's session. Take them between Load and LoadFinished. Connections come
// back closed: give them their passwords and open them. Before a report is changed or moved, mind two things:
// - To a query, two connections to the same data are two sources: without a link, each row of one meets each row of the
//   other. If the session has the data open already, call IQESession::FindMatchingConnection with the loaded connection
//   and go on with the match.
// - Tables are saved with their qualified names. On a server these name the database, so on another database a query
//   fails, or still reads the former one. To move a report, give its connection the new logon and open it. Then, for
//   each IQETable among PersistedObjects, and the tables of fields that you have added since, put its Name as
//   OverriddenQualifiedTableName, call Resync, and put a null name back. In PostgreSQL, the name of a table outside
//   the search path needs its schema, too, as in "sales.customer". Resync tells QEChange_Removed of a table that it
//   didn't find.
struct IQESessionLoader : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E61-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get_FileName(BSTR* name) = 0;
  virtual HRESULT put_FileName(BSTR name) = 0;
  virtual HRESULT get_Stream(IUnknown** stream) = 0;
  virtual HRESULT put_Stream(IUnknown* stream) = 0;
  virtual HRESULT Load(QESaveFormatEnum format) = 0;  // the format need only say whether the data is XML
  virtual HRESULT LoadFinished() = 0;
  virtual HRESULT GetObjectForSaveID(std::int32_t saveId, IUnknown** object) = 0;
  virtual HRESULT get_PersistedObjects(IQEObjects** objects) = 0;

  using Members =
      tv::Members<&IQESessionLoader::get_FileName, &IQESessionLoader::put_FileName, &IQESessionLoader::get_Stream,
                  &IQESessionLoader::put_Stream, &IQESessionLoader::Load, &IQESessionLoader::LoadFinished,
                  &IQESessionLoader::GetObjectForSaveID, &IQESessionLoader::get_PersistedObjects>;
};
