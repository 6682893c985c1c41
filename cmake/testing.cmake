find_package(GTest REQUIRED)
include(GoogleTest)

# One program for each folder of tests. Folders that start threads pass THREADED, so that the thread sanitizer runs them too.
function(daxel_add_tests name)
    cmake_parse_arguments(arg "THREADED" "" "SOURCES;LIBRARIES" ${ARGN})
    add_executable(${name} ${arg_SOURCES})
    target_link_libraries(${name} PRIVATE ${arg_LIBRARIES} GTest::gmock GTest::gtest_main)
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
    target_compile_definitions(${name} PRIVATE TEST_DATA_FOLDER="${PROJECT_SOURCE_DIR}/tests/data")
    # One label, as a list of them doesn't reach the tests whole; ctest -L cpp finds both kinds.
    set(label cpp)
    if(arg_THREADED)
        set(label cpp_threaded)
        set_property(GLOBAL APPEND PROPERTY DAXEL_THREADED_TESTS ${name})
    endif()
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES LABELS ${label} TIMEOUT 300)
endfunction()
