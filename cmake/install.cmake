# What `cmake --install` puts where. The program finds its helpers and its help page by its own place
# (platform::FindCompanion), so the folders below the prefix are fixed.
# Others may not read the programs, so the system lets no process of the person look into them from their start on.
install(TARGETS tessaro general_wizard DESTINATION bin
    PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_EXECUTE WORLD_EXECUTE)
install(TARGETS tessaro-decoder tessaro-disks DESTINATION libexec/tessaro)
install(FILES resources/help/settings.html DESTINATION share/tessaro/help)
install(DIRECTORY ${PROJECT_BINARY_DIR}/resources/icons DESTINATION share)

# The menu entries name the programs and the rule for pkexec the helper, and the prefix is known only while installing.
install(CODE "set(templates \"${PROJECT_SOURCE_DIR}/resources/desktop\")")
install(CODE [[
    get_filename_component(prefix "${CMAKE_INSTALL_PREFIX}/" ABSOLUTE) # the prefix "/" arrives empty
    string(REGEX REPLACE "/$" "" prefix "${prefix}")
    set(helper "${prefix}/libexec/tessaro/tessaro-disks")
    set(actions "${prefix}/share/polkit-1/actions")
    if(prefix MATCHES "^$|^/(usr|opt)(/|$)")
        set(actions /usr/share/polkit-1/actions) # the only folder that polkit reads
    endif()
    set(menu "${prefix}/share/applications")
    foreach(file "${menu}/tessaro.desktop" "${menu}/general_wizard.desktop" "${actions}/tessaro.policy")
        get_filename_component(name "${file}" NAME)
        message(STATUS "Installing: $ENV{DESTDIR}${file}")
        configure_file("${templates}/${name}.in" "$ENV{DESTDIR}${file}" NO_SOURCE_PERMISSIONS @ONLY)
        list(APPEND CMAKE_INSTALL_MANIFEST_FILES "${file}")
    endforeach()
]])
