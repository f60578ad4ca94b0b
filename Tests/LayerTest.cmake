# Fails when a layer includes a header of a layer that it must not depend on.
set(SupportMayInclude Support)
set(DSIMayInclude Support DSI)
set(ODBCMayInclude Support DSI ODBC)
set(DriverSupportMayInclude Support DSI DriverSupport)
set(HalvoMayInclude Support DSI DriverSupport Halvo DrillClient SetupWindow)
set(DrillClientMayInclude DrillClient)
set(SetupWindowMayInclude SetupWindow)
set(layers Support DSI ODBC DriverSupport Halvo DrillClient SetupWindow)

# Reports every file in the folder that includes a forbidden header. The further arguments are the forbidden folders.
function(forbid_includes folder)
  string(REPLACE ";" "|" forbidden "${ARGN}")
  file(GLOB_RECURSE files ${SOURCE}/${folder}/*.h ${SOURCE}/${folder}/*.cpp)
  foreach(file ${files})
    file(STRINGS ${file} includes REGEX "^ *# *include *[\"<](\\.\\.|${forbidden})/")
    foreach(include ${includes})
      message(SEND_ERROR "${file}: ${folder} must not depend on this header: ${include}")
    endforeach()
  endforeach()
endfunction()

foreach(layer ${layers})
  set(forbidden ${layers})
  list(REMOVE_ITEM forbidden ${${layer}MayInclude})
  forbid_includes(${layer} ${forbidden})
endforeach()

# The two backends of the client library are independent of each other.
forbid_includes(DrillClient/Embedded DrillClient/Server)
forbid_includes(DrillClient/Server DrillClient/Embedded)

# Every layer may include the SQL scanner, which is independent of them.
forbid_includes(Sql ${layers})
