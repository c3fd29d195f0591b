#pragma once

namespace kestro {

// The owner of a page store, who keeps pointers into its frames.
class IPageDataSerieNotibiable {
 public:
  virtual void ResetLastAccessedQuote() = 0;  // such pointers are void now

 protected:
  ~IPageDataSerieNotibiable() = default;
};

}  // namespace kestro
