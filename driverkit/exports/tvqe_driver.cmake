# Builds tvdb_<name>.dll from a driver's own sources.
function(tvqe_driver name)
  add_library(tvdb_${name} MODULE ${ARGN} ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/driver_exports.cpp)
  target_link_libraries(tvdb_${name} PRIVATE tvqe::tvdriverkit)
  target_link_options(tvdb_${name} PRIVATE -Wl,-Bsymbolic)  # its functions call each other, not another driver's
  set_target_properties(tvdb_${name} PROPERTIES PREFIX "" SUFFIX ".dll")
endfunction()
