find_program(CLANG_FORMAT clang-format)
find_program(RUN_CLANG_TIDY run-clang-tidy)

if(CLANG_FORMAT)
    add_custom_target(format COMMAND sh -c "git ls-files '*.h' '*.cpp' | xargs ${CLANG_FORMAT} -i"
        WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} VERBATIM)
    add_custom_target(check-format COMMAND sh -c "git ls-files '*.h' '*.cpp' | xargs ${CLANG_FORMAT} --dry-run -Werror"
        WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} VERBATIM)
endif()
if(RUN_CLANG_TIDY)
    add_custom_target(check-code
        COMMAND ${RUN_CLANG_TIDY} -quiet -p ${PROJECT_BINARY_DIR} "${PROJECT_SOURCE_DIR}/(toolkit|sync|metaclient)/"
        WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} VERBATIM)
endif()
