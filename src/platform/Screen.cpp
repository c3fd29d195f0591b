#include "platform/Screen.h"

#include <xcb/randr.h>
#include <xcb/xcb.h>

#include <cstdlib>
#include <cstring>
#include <memory>

#include "platform/LazyLibrary.h"

namespace kestro::platform {
namespace {

// Unlike Xlib, it tells of errors instead of ending the process.
struct Xcb {
  const LazyLibrary Library{"libxcb.so.1"};
  KESTRO_LAZY_FUNCTION(xcb_connect);
  KESTRO_LAZY_FUNCTION(xcb_connection_has_error);
  KESTRO_LAZY_FUNCTION(xcb_disconnect);
  KESTRO_LAZY_FUNCTION(xcb_get_setup);
  KESTRO_LAZY_FUNCTION(xcb_setup_roots_iterator);
  KESTRO_LAZY_FUNCTION(xcb_screen_next);
  KESTRO_LAZY_FUNCTION(xcb_get_image);
  KESTRO_LAZY_FUNCTION(xcb_get_image_reply);
  KESTRO_LAZY_FUNCTION(xcb_get_image_data);
  KESTRO_LAZY_FUNCTION(xcb_get_image_data_length);
};
struct Randr {
  const LazyLibrary Library{"libxcb-randr.so.0"};
  KESTRO_LAZY_FUNCTION(xcb_randr_get_monitors);
  KESTRO_LAZY_FUNCTION(xcb_randr_get_monitors_reply);
  KESTRO_LAZY_FUNCTION(xcb_randr_get_monitors_monitors_iterator);
  KESTRO_LAZY_FUNCTION(xcb_randr_monitor_info_next);
};

template <class Functions>
const Functions& Load() {
  static const Functions& functions = *new Functions;
  return functions;
}

// To the display that the environment names.
class Connection final {
 public:
  Connection() {
    if (!m_Xcb.Library.IsThere()) return;
    int screen = 0;
    m_Connection = m_Xcb.xcb_connect(nullptr, &screen);
    if (m_Xcb.xcb_connection_has_error(m_Connection)) return;
    xcb_screen_iterator_t roots = m_Xcb.xcb_setup_roots_iterator(m_Xcb.xcb_get_setup(m_Connection));
    for (; screen > 0 && roots.rem > 1; --screen) m_Xcb.xcb_screen_next(&roots);
    if (roots.rem > 0) m_Root = roots.data->root;
  }
  ~Connection() {
    if (m_Connection) m_Xcb.xcb_disconnect(m_Connection);  // has to be done for a failed one too
  }
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  explicit operator bool() const { return m_Root != 0; }
  xcb_connection_t* Get() const { return m_Connection; }
  xcb_window_t Root() const { return m_Root; }

 private:
  const Xcb& m_Xcb = Load<Xcb>();
  xcb_connection_t* m_Connection = nullptr;
  xcb_window_t m_Root = 0;
};

struct Free {
  void operator()(void* reply) const { std::free(reply); }
};

}  // namespace

std::vector<Monitor> FindMonitors() {
  std::vector<Monitor> monitors;
  const Connection display;
  const Randr& randr = Load<Randr>();
  if (!display || !randr.Library.IsThere()) return monitors;
  const std::unique_ptr<xcb_randr_get_monitors_reply_t, Free> reply(randr.xcb_randr_get_monitors_reply(
      display.Get(), randr.xcb_randr_get_monitors(display.Get(), display.Root(), 1), nullptr));
  if (!reply) return monitors;
  auto found = randr.xcb_randr_get_monitors_monitors_iterator(reply.get());
  for (; found.rem > 0; randr.xcb_randr_monitor_info_next(&found)) {
    const xcb_randr_monitor_info_t& monitor = *found.data;
    monitors.push_back({{monitor.x, monitor.y, monitor.width, monitor.height}, monitor.primary != 0});
  }
  return monitors;
}

std::optional<Bitmap> CaptureScreen(const Area& area) {
  const Connection display;
  if (!display) return std::nullopt;
  const Xcb& xcb = Load<Xcb>();
  constexpr uint32_t kAllPlanes = ~uint32_t{0};
  const std::unique_ptr<xcb_get_image_reply_t, Free> reply(xcb.xcb_get_image_reply(
      display.Get(),
      xcb.xcb_get_image(display.Get(), XCB_IMAGE_FORMAT_Z_PIXMAP, display.Root(),
                        static_cast<int16_t>(area.x), static_cast<int16_t>(area.y),
                        static_cast<uint16_t>(area.width), static_cast<uint16_t>(area.height), kAllPlanes),
      nullptr));
  if (!reply) return std::nullopt;
  Bitmap bitmap(area.width, area.height);
  const size_t size = bitmap.pixels.size() * sizeof(Pixel);
  // Screens of other depths than today's are not worth a conversion.
  if (static_cast<size_t>(xcb.xcb_get_image_data_length(reply.get())) != size) return std::nullopt;
  std::memcpy(bitmap.pixels.data(), xcb.xcb_get_image_data(reply.get()), size);
  for (Pixel& pixel : bitmap.pixels) pixel[3] = 255;
  return bitmap;
}

}  // namespace kestro::platform
