find_package(GTest REQUIRED)
include(GoogleTest)

# One program for each folder of tests. Folders that start threads pass THREADED, so that the thread sanitizer runs them too.
function(daxel_add_tests name)
    cmake_parse_arguments(arg "THREADED" "" "SOURCES;LIBRARIES" ${ARGN})
    add_executable(${name} ${arg_SOURCES})
    # While the layers are being put together, a program takes only the objects that its tests reach.
    list(TRANSFORM arg_LIBRARIES REPLACE "^brimcore(_internals)?$" brimcore_partial)
    list(REMOVE_DUPLICATES arg_LIBRARIES)
    target_link_libraries(${name} PRIVATE ${arg_LIBRARIES} GTest::gmock GTest::gtest_main)
    target_compile_definitions(${name} PRIVATE TEST_DATA_FOLDER="${PROJECT_SOURCE_DIR}/tests/data")
    set(labels cpp)
    if(arg_THREADED)
        list(APPEND labels threaded)
        set_property(GLOBAL APPEND PROPERTY DAXEL_THREADED_TESTS ${name})
    endif()
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES LABELS "${labels}" TIMEOUT 300)
endfunction()
