#pragma once

#include <tvplatform/files.h>
#include <tvplatform/module.h>

// Where the module of tests/modules/sample_module.cpp was built.
inline std::u16string sampleModule() {
  return tv::splitPath(tv::modulePath(nullptr)).directory + u"test_modules/sample_module.dll";
}
