#pragma once

#include <tvqe/connection.h>
#include <tvqe/criteria.h>

namespace tv {

// What a connection's source does itself.
struct SourceAbilities {
  bool selection = false;
  bool orSelections = false;
  bool nullTests = false;
  bool grouping = false;
  bool summaries = false;  // without groups

  // Whether it tests its rows by the criteria; null ones need nothing. Throws QEException.
  bool canTest(IQERangeInfoNode* criteria) const;
};

SourceAbilities abilitiesOf(IQEConnection* connection);

}  // namespace tv
