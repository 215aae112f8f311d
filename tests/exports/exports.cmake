execute_process(COMMAND ${NM} -D --defined-only --format=posix ${LIBRARY} OUTPUT_VARIABLE symbols
                COMMAND_ERROR_IS_FATAL ANY)
string(REGEX MATCHALL "[^\n]+" symbols "${symbols}")
list(TRANSFORM symbols REPLACE " .*" "")
file(STRINGS ${EXPORTS} names)

set(missing ${names})
list(REMOVE_ITEM missing ${symbols})
list(REMOVE_ITEM symbols ${names})
if(missing OR symbols)
  list(JOIN missing " " missing)
  list(JOIN symbols " " symbols)
  message(FATAL_ERROR "Exported but not defined: ${missing}\nVisible but not exported: ${symbols}")
endif()
