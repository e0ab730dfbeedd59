# The standard headers that nearly every file includes are compiled once, which saves a third of the build. A file
# still includes what it uses; -DCMAKE_DISABLE_PRECOMPILE_HEADERS=ON shows where one does not.
set(TESSARO_STANDARD_HEADERS
    <algorithm> <array> <atomic> <bit> <chrono> <cmath> <condition_variable> <cstring> <deque> <functional> <map>
    <memory> <mutex> <numeric> <optional> <ranges> <set> <span> <string> <thread> <unordered_map> <unordered_set>
    <utility> <variant> <vector>)

# Others take the headers by target_precompile_headers(OTHER REUSE_FROM NAME).
function(precompiled_headers name)
    file(CONFIGURE OUTPUT ${name}.cpp CONTENT "\n")
    add_library(${name} OBJECT ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
    target_precompile_headers(${name} PRIVATE ${TESSARO_STANDARD_HEADERS} ${ARGN})
endfunction()

precompiled_headers(standard_headers)
