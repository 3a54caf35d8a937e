/*
 * Exports a note that the caller must release, and ModuleUse's count.
 */
#include "platform/note.h"

#pragma GCC visibility push(default)
extern "C" {

INote* makeNote() { return tv::ComPtr<INote>(tv::make<Note>(u"from afar")).detach(); }
std::int32_t useCount() { return tv::ModuleUse::count(); }
}
#pragma GCC visibility pop
