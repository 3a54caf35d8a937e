// Loads the engine that lies beside this program and registers its classes, as an installer does
// once. From then on any host of this user makes them by name, with tv::createObject.

#include <tvplatform/files.h>
#include <tvplatform/module.h>
#include <tvplatform/text.h>

#include <iostream>

int main() {
  const std::u16string path = tv::splitPath(tv::modulePath(nullptr)).directory + u"tvqe.dll";
  const tv::ModuleHandle engine = tv::loadModule(path);
  const auto registerClasses = reinterpret_cast<HRESULT (*)()>(tv::findExport(engine, "DllRegisterServer"));
  if (!registerClasses) {
    std::cerr << "The engine can't be loaded: " << tv::toUtf8(path) << '\n';
    return 1;
  }
  if (const HRESULT result = registerClasses(); FAILED(result)) {
    std::cerr << "The engine's classes can't be registered (0x" << std::hex << static_cast<std::uint32_t>(result)
              << "). Is the user's settings directory writable?\n";
    return 1;
  }
  std::cout << "The engine is loaded and registered: " << tv::toUtf8(path) << '\n';
}
