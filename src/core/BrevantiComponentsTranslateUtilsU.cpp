#include "core/BrevantiComponentsTranslateUtilsU.h"

#include <atomic>

#include "core/BrevantiComponentsExceptionU.h"

namespace kestro {
namespace {

constinit std::atomic<TComponentsTranslateHandler> g_Handler = nullptr;

}  // namespace

void SetComponentsTranslateHandler(TComponentsTranslateHandler handler) { g_Handler = handler; }

std::string TranslateComponents(std::string_view module, std::string_view key, bool bErrorWindow) {
  std::string text;
  if (const auto handler = g_Handler.load()) {
    CallReported(nullptr, "BrevantiComponentsTranslateUtilsU.TranslateComponents Erro=", [&] {
      text = handler(module, key, bErrorWindow);
    });
  }
  return text;
}

}  // namespace kestro
