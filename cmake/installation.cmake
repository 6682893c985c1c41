# cmake --install puts everything where programs on Debian look for it.
install(TARGETS daxsyncpair LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(TARGETS daxelmeta LIBRARY DESTINATION lib/python3/dist-packages)
install(DIRECTORY include/Brimcore DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(FILES sync/daxsync.h DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(FILES sync/container/key_not_found_callback.h DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/container)

configure_file(cmake/daxsyncpair.pc.in daxsyncpair.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/daxsyncpair.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
