# Builds tvdb_<name>.dll from a driver's own sources.
function(tvqe_driver name)
  add_library(tvdb_${name} MODULE ${ARGN} ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/driver_exports.cpp)
  target_link_libraries(tvdb_${name} PRIVATE tvqe::tvdriverkit)
  # Its functions call each other, not another driver's. What is missing is missing now, not when a host loads it.
  target_link_options(tvdb_${name} PRIVATE LINKER:-Bsymbolic,--no-undefined)
  set_target_properties(tvdb_${name} PROPERTIES PREFIX "" SUFFIX ".dll")
endfunction()
