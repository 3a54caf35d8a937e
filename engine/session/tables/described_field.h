#pragma once

#include <tvqe/tables.h>

#include "core/getters.h"
#include "core/object_base.h"
#include "core/persistent.h"

namespace tv {

// What fields have in common that tell what a description holds. Base is the engine's object with the field's
// interface.
template <class Base, class Description>
class DescribedField : public Base {
 public:
  HRESULT get_Name(BSTR* name) override { return this->getter(name, description_.name); }
  HRESULT get_Description(BSTR* description) override { return this->getter(description, description_.description); }
  HRESULT get_DataType(QEValueTypeEnum* type) override { return this->getter(type, description_.type); }
  HRESULT get_FieldSize(std::int32_t* size) override { return this->getter(size, description_.size); }
  HRESULT get_Attributes(std::int32_t* attributes) override {
    return this->getter(attributes, description_.attributes);
  }
  HRESULT get_Precision(std::int32_t* precision) override { return this->getter(precision, description_.precision); }
  HRESULT get_Id(BSTR* id) override { return this->getter(id, description_.id); }

  const Description& description() const { return description_; }

 protected:
  DescribedField(SessionLink session, Description&& description)
      : Base(std::move(session)), description_(std::move(description)) {}

  // A member of a table is known by the table's alias, too.
  HRESULT getFullName(BSTR* name, IQETable* table) {
    return this->answer(name, [&] {
      const std::u16string alias = ask(table, &IQETable::get_Alias);
      return alias.empty() ? description_.name : alias + u'.' + description_.name;
    });
  }

  Description description_;
};

}  // namespace tv
