/* A host that loads the library, uses it and closes it, again and again, and in the end just leaves. */
#include <KestroDLL.h>
#include <dlfcn.h>
#include <semaphore.h>
#include <stdio.h>

static sem_t initialized;

static void KCALL OnInitialized(uint32_t thread) {
  (void)thread;
  sem_post(&initialized);
}

int main(int argc, char** argv) {
  if (argc < 2) return 2;
  sem_init(&initialized, 0, 0);
  for (int round = 0;; ++round) {
    void* library = dlopen(argv[1], RTLD_NOW);
    if (!library) return puts(dlerror()), 1;
    int32_t(KCALL * setCallback)(TInitializedCallback);
    int32_t(KCALL * initialize)(TStateCallback);
    int32_t(KCALL * finalize)(void);
    *(void**)&setCallback = dlsym(library, "SetInitializedCallback");
    *(void**)&initialize = dlsym(library, "InitializeCustom");
    *(void**)&finalize = dlsym(library, "DLLFinalize");
    if (setCallback(OnInitialized) != BX_OK || initialize(NULL) != BX_OK) return 1;
    sem_wait(&initialized);
    if (round == 5) return 0;
    if (finalize() != BX_OK || dlclose(library) != 0) return 1;
  }
}
