// demo HOST: runs the host against a stand-in login server on this computer. The server drops the first
// connection; when the host has logged in again, it gets a Ctrl-C.
#include <signal.h>
#include <spawn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "standin/StandInInfo.h"

using namespace kestro::standin;

int main(int argc, char** argv) {
  if (argc < 2) return 2;
  TrustTestAuthority();
  Server server(InfoServer(LoginAccepted()));
  setenv("KESTRO_USER", "demo@example.com", 1);
  setenv("KESTRO_PASSWORD", "demo", 1);

  int output[2];
  if (pipe(output) != 0) return 1;
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
  posix_spawn_file_actions_addclose(&actions, output[0]);
  std::string service = "-i", address = "127.0.0.1", port = std::to_string(server.Port());
  char* const arguments[] = {argv[1], service.data(), address.data(), port.data(), nullptr};
  pid_t host = 0;
  const int failed = posix_spawn(&host, argv[1], &actions, nullptr, arguments, environ);
  posix_spawn_file_actions_destroy(&actions);
  if (failed) return 1;
  close(output[1]);

  int logins = 0;
  char line[256];
  for (FILE* lines = fdopen(output[0], "r"); fgets(line, sizeof line, lines);) {
    printf("host    %s", line);
    if (strcmp(line, "Ready.\n") != 0) continue;
    if (++logins == 1) {
      puts("server  Drops the connection.");
      server.At(0).Reset();
    } else {
      puts("server  Has the host back. Ctrl-C now.");
      kill(host, SIGINT);
    }
  }
  int status = 0;
  waitpid(host, &status, 0);
  return WIFEXITED(status) && WEXITSTATUS(status) == 0 && logins >= 2 ? 0 : 1;
}
