#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

// Gives the library a folder of its own for as long as the program runs. Called before its first use.
inline void UseTemporaryHome() {
  struct Home {
    std::string folder = (std::filesystem::temp_directory_path() / "kestro-bench-XXXXXX").string();
    Home() { setenv("KESTRO_HOME", mkdtemp(folder.data()), 1); }
    ~Home() { std::filesystem::remove_all(folder); }
  };
  static const Home home;
}
