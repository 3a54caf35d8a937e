/*
 * Defines a driver with the least the kit needs: it names its database type, answers 0 to every
 * info code and refuses to make connections.
 */
#include <driverkit/driver.h>

namespace {

class OutsideDriver : public tv::Driver {
 public:
  std::uint32_t getInfo(tv::DriverConnection*, std::uint32_t) override { return 0; }
  std::u16string fetchDatabaseType() override { return u"Outside"; }
  std::shared_ptr<tv::DriverConnection> makeConnection() override {
    throw tv::DriverError(DbErr_NotImplemented, u"There is nothing to connect to.");
  }
};

}  // namespace

std::unique_ptr<tv::Driver> tv::makeDriver() { return std::make_unique<OutsideDriver>(); }
