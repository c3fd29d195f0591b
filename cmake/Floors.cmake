# All folders of src/, from the lowest floor to the highest. A file includes headers of its own floor and of those
# below; of higher ones only interfaces, which are named like IDataFeedManager.h or listed here.
cmake_policy(VERSION 3.25)
set(interfaces api/ConnectorSenderU.h routing/orders/RoutingLock.h routing/manager/RoteamentoNotifiableU.h)
set(floors
  platform "core logging" records net pages reference info marketdata routing/client datafeed assets dataload calc series indicators
  routing/rules routing/orders routing/positions routing/accounts routing/broker routing/manager wallets algo community background
  routing/services startup api)

function(kestro_check_floors source_dir)
  set(floor 0)
  foreach(folders IN LISTS floors)
    math(EXPR floor "${floor} + 1")
    separate_arguments(folders)
    foreach(folder IN LISTS folders)
      set("floor_${folder}" ${floor})
    endforeach()
  endforeach()

  file(GLOB_RECURSE files RELATIVE ${source_dir} ${source_dir}/*.h ${source_dir}/*.cpp)
  foreach(file IN LISTS files)
    get_filename_component(folder ${file} DIRECTORY)
    if(NOT DEFINED "floor_${folder}")
      message(FATAL_ERROR "cmake/Floors.cmake does not know the folder src/${folder}")
    endif()
    file(STRINGS ${source_dir}/${file} includes REGEX "^#include \".+/.+\"")
    foreach(include IN LISTS includes)
      string(REGEX REPLACE "^#include \"(.+)\".*" "\\1" header "${include}")
      get_filename_component(header_folder ${header} DIRECTORY)
      if(header MATCHES "/I[A-Z][^/]*$" OR header IN_LIST interfaces)
        continue()
      endif()
      if("${floor_${header_folder}}" GREATER "${floor_${folder}}")
        message(SEND_ERROR "src/${file} includes ${header} of a higher floor")
      endif()
    endforeach()
  endforeach()
endfunction()

# The build configures again only when files come or go: a test runs this file each time.
if(CMAKE_SCRIPT_MODE_FILE STREQUAL CMAKE_CURRENT_LIST_FILE)
  kestro_check_floors(${CMAKE_CURRENT_LIST_DIR}/../src)
endif()
