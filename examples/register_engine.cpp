// register_engine [PATH]: makes the engine known to all hosts of this user, as an installer does once.
// PATH is that of tvqe.dll; without it, the one beside this program is taken.

#include <tvplatform/files.h>
#include <tvplatform/module.h>
#include <tvplatform/text.h>

#include <iostream>

int main(int count, char** arguments) {
  const std::u16string path =
      count > 1 ? tv::fromUtf8(arguments[1]) : tv::splitPath(tv::modulePath(nullptr)).directory + u"tvqe.dll";
  const auto registerClasses =
      reinterpret_cast<HRESULT (*)()>(tv::findExport(tv::loadModule(path), "DllRegisterServer"));
  if (!registerClasses) {
    std::cerr << "This is no engine that can be loaded: " << tv::toUtf8(path) << '\n';
    return 1;
  }
  if (FAILED(registerClasses())) {
    std::cerr << "The settings of this user can't be written. They lie in the directory that the environment "
                 "variable TVPLATFORM_USER_STORE names, else in ~/.config/tvplatform.\n";
    return 1;
  }
  std::cout << "Registered " << tv::toUtf8(path) << '\n';
}
