/*
 * Turns picture files into bitmaps and back, and draws one bitmap onto another, with a GdkPixbuf
 * that is opened at run time. The functions reach it through GetGdk(), which throws when it is
 * missing; HasPictures() asks without throwing. GdkPixbuf puts red first and `Bitmap` blue, so
 * decoding and encoding swap the two, while drawing works on the bitmaps' own memory. Decoding
 * picks a loader by the first bytes, feeds it in small steps under limits of size and time, and
 * reports a failure only after the loader is closed.
 */
#include "platform/Picture.h"

#include <gdk-pixbuf/gdk-pixbuf.h>

#include <algorithm>
#include <iterator>
#include <memory>
#include <stdexcept>
#include <utility>

#include "platform/Clock.h"
#include "platform/LazyLibrary.h"

namespace kestro::platform {
namespace {

// What comes from outside may claim any size, and keep the decoder busy for minutes with some kilobytes.
constexpr int kMaxSide = 4096;
// Two seconds of processor time: waiting while other threads run doesn't count.
constexpr int64_t kMaxWork = 2'000'000'000;  // ns of this thread
// The clock is read between steps only, so a step that has begun runs to its end. A file of 10,000
// bytes takes ten steps, the last of 784 bytes.
constexpr size_t kStep = 1'024;              // bytes after which the time is looked at

// The code below calls GdkPixbuf and GLib through this table alone. A function that is newly
// needed must be listed here too.
struct Gdk {
  const LazyLibrary Library{"libgdk_pixbuf-2.0.so.0"};
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_loader_new_with_type);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_loader_set_size);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_loader_write);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_loader_close);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_loader_get_pixbuf);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_new_from_data);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_get_width);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_get_height);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_get_rowstride);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_get_n_channels);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_read_pixels);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_scale);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_composite);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_save_to_bufferv);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_get_formats);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_format_is_writable);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_format_get_mime_types);
  KESTRO_LAZY_FUNCTION(gdk_pixbuf_format_get_name);
  KESTRO_LAZY_FUNCTION(g_log_default_handler);
  KESTRO_LAZY_FUNCTION(g_log_remove_handler);
  KESTRO_LAZY_FUNCTION(g_log_set_handler);
  KESTRO_LAZY_FUNCTION(g_signal_connect_data);
  KESTRO_LAZY_FUNCTION(g_object_unref);
  KESTRO_LAZY_FUNCTION(g_error_free);
  KESTRO_LAZY_FUNCTION(g_slist_free);
  KESTRO_LAZY_FUNCTION(g_strfreev);
  KESTRO_LAZY_FUNCTION(g_free);
};

const Gdk& LoadGdk() {
  // Made once, even when several threads come first together, and never destroyed, so that it can
  // still be used while the process ends.
  static const Gdk& gdk = *new Gdk;
  return gdk;
}

const Gdk& GetGdk() {
  const Gdk& gdk = LoadGdk();
  if (!gdk.Library.IsThere()) throw std::runtime_error("There is no GdkPixbuf on this machine");
  return gdk;
}

// Gives back one reference. unique_ptr doesn't call it for null.
struct Release {
  void operator()(void* object) const { GetGdk().g_object_unref(object); }
};
template <class Object>
using Owned = std::unique_ptr<Object, Release>;

// Of one call: throws what went wrong.
class Error final {
 public:
  Error() = default;
  // A copy would free the same error twice.
  Error(const Error&) = delete;
  Error& operator=(const Error&) = delete;
  ~Error() {
    if (m_Error) GetGdk().g_error_free(m_Error);
  }
  // Lets `&error` be passed where GLib wants a GError**. GLib expects the pointer behind it to be
  // null, so each call that can fail needs an object of its own.
  GError** operator&() { return &m_Error; }
  void Check(bool isDone) const {
    // The exception copies the message, which is freed with this object as the stack unwinds.
    if (!isDone) throw std::runtime_error(m_Error ? m_Error->message : "The picture can't be used");
  }

 private:
  GError* m_Error = nullptr;
};

// While it lives, what GdkPixbuf says on this thread goes to `log` instead of the host's terminal.
thread_local const PictureLog* t_Log = nullptr;
class Listener final {
 public:
  // `log` must outlive the listener. A thread can have one at a time: the end of a second would
  // silence the first.
  explicit Listener(const PictureLog& log)
      : m_Id(GetGdk().g_log_set_handler(kDomain, kAll, &OnMessage, nullptr)) {
    t_Log = &log;
  }
  Listener(const Listener&) = delete;
  Listener& operator=(const Listener&) = delete;
  ~Listener() {
    // The handler holds for the whole process, and two threads that decode at once each add one.
    // All lead to OnMessage(), which finds the right log by the thread, so it doesn't matter whose
    // is removed first.
    GetGdk().g_log_remove_handler(kDomain, m_Id);
    t_Log = nullptr;
  }

 private:
  static constexpr const char* kDomain = "GdkPixbuf";
  // GLib picks a handler only if it covers all bits of a message. Without the two flags, fatal and
  // nested messages would pass it by.
  static constexpr auto kAll = GLogLevelFlags(G_LOG_LEVEL_MASK | G_LOG_FLAG_FATAL | G_LOG_FLAG_RECURSION);

  static void OnMessage(const gchar* domain, GLogLevelFlags level, const gchar* text, gpointer) {
    if (!t_Log) return GetGdk().g_log_default_handler(domain, level, text, nullptr);  // a thread of the host
    if (text) (*t_Log)(text);
  }

  const guint m_Id;
};

// The same pixels, for GdkPixbuf. It has red where ours have blue, which makes no difference when drawing.
Owned<GdkPixbuf> ViewOf(const Bitmap& bitmap) {
  // Nothing is copied and no release function is given: the bitmap must outlive the view and keep
  // its size. Drawing to a view changes the bitmap itself. Rows follow without gaps, 400 bytes for
  // 100 pixels.
  constexpr int kBits = 8, kBytes = sizeof(Pixel);
  return Owned<GdkPixbuf>(GetGdk().gdk_pixbuf_new_from_data(
      reinterpret_cast<const guchar*>(bitmap.pixels.data()), GDK_COLORSPACE_RGB, true, kBits, bitmap.width,
      bitmap.height, bitmap.width * kBytes, nullptr, nullptr));
}

// The loader for a file that begins like this. Those of other kinds are never asked: some decode a picture
// within the file whatever its size, and some write to the terminal. Nor are drawings (SVG): 200 bytes can
// take for ever to draw, 30 KB the whole stack, and nothing stops it.
const char* FindLoader(std::string_view file) {
  using namespace std::string_view_literals;
  constexpr std::pair<std::string_view, const char*> kKinds[] = {{"\x89PNG"sv, "png"},
                                                                 {"\xFF\xD8\xFF"sv, "jpeg"},
                                                                 {"GIF8"sv, "gif"},
                                                                 {"BM"sv, "bmp"},
                                                                 {"RIFF"sv, "webp"}};
  // Only the beginning is compared; whether the rest fits is for the loader to find out. An empty
  // file matches nothing and is refused.
  const auto* const kind =
      std::ranges::find_if(kKinds, [file](const auto& k) { return file.starts_with(k.first); });
  if (kind == std::end(kKinds)) throw std::runtime_error("The picture is of an unknown kind");
  return kind->second;
}

// Called before anything is reserved for the pixels. A size of 0 ends the loading, or makes one pixel of it.
void RefuseHugePicture(GdkPixbufLoader* loader, int width, int height, void* isHuge) {
  // 4096 still passes, 4097 doesn't. GdkPixbuf's C code calls this, and an exception must not
  // unwind through it; the flag tells DecodePicture() to throw later.
  if (std::max(width, height) <= kMaxSide) return;
  *static_cast<bool*>(isHuge) = true;
  GetGdk().gdk_pixbuf_loader_set_size(loader, 0, 0);
}

Bitmap CopyOf(const GdkPixbuf* pixbuf) {
  const Gdk& gdk = GetGdk();
  Bitmap bitmap(gdk.gdk_pixbuf_get_width(pixbuf), gdk.gdk_pixbuf_get_height(pixbuf));
  const int channels = gdk.gdk_pixbuf_get_n_channels(pixbuf);
  const guchar* const first = gdk.gdk_pixbuf_read_pixels(pixbuf);
  for (int32_t y = 0; y < bitmap.height; ++y) {
    // Rows may be padded: three pixels of three channels take 9 bytes, but the next row may begin
    // at 12. So each row starts from the stride, not from where the last one ended.
    const guchar* from = first + ptrdiff_t{y} * gdk.gdk_pixbuf_get_rowstride(pixbuf);
    for (int32_t x = 0; x < bitmap.width; ++x, from += channels) {
      // Three channels mean a picture without transparency, which is opaque here.
      const uint8_t alpha = channels == 4 ? from[3] : uint8_t{255};
      bitmap.At(x, y) = {from[2], from[1], from[0], alpha};
    }
  }
  return bitmap;
}

}  // namespace

bool HasPictures() { return LoadGdk().Library.IsThere(); }

Bitmap DecodePicture(std::string_view file, const PictureLog& log) {
  const Gdk& gdk = GetGdk();
  // Stands before the loader, so that it hears the loader's creation and, as locals go in reverse
  // order, its release.
  const Listener listener(log);
  Error missing, written, closed;
  const Owned<GdkPixbufLoader> loader(gdk.gdk_pixbuf_loader_new_with_type(FindLoader(file), &missing));
  missing.Check(loader != nullptr);
  bool isHuge = false;
  // Must be connected before the first write, as the signal comes while the header is being read.
  gdk.g_signal_connect_data(loader.get(), "size-prepared", reinterpret_cast<GCallback>(&RefuseHugePicture),
                            &isHuge, nullptr, GConnectFlags{});
  const int64_t end = ThreadCpuNanoseconds() + kMaxWork;
  bool isWritten = true, isLate = false;
  while (!file.empty() && isWritten && !isLate) {
    const std::string_view step = file.substr(0, kStep);
    isWritten = gdk.gdk_pixbuf_loader_write(loader.get(), reinterpret_cast<const guchar*>(step.data()),
                                            step.size(), &written);
    file.remove_prefix(step.size());
    isLate = ThreadCpuNanoseconds() > end;
  }
  const bool isClosed = gdk.gdk_pixbuf_loader_close(loader.get(), &closed);  // always, before it is released
  // The two limits go first: stopping early makes the loader fail as well, and its message would
  // hide the real reason.
  if (isHuge) throw std::runtime_error("The picture is too large");
  if (isLate) throw std::runtime_error("The picture takes too long");
  written.Check(isWritten);
  closed.Check(isClosed);
  const GdkPixbuf* const pixbuf = gdk.gdk_pixbuf_loader_get_pixbuf(loader.get());
  closed.Check(pixbuf != nullptr);
  // The pixbuf belongs to the loader, which goes at the end of this function; hence the copy.
  return CopyOf(pixbuf);
}

std::string FindPictureEncoder(std::string_view mimeType) {
  const Gdk& gdk = GetGdk();
  std::string found;
  // The list is ours to free, but the formats in it belong to GdkPixbuf. The MIME types and the
  // name are copies, freed one by one.
  GSList* const formats = gdk.gdk_pixbuf_get_formats();
  for (const GSList* item = formats; item && found.empty(); item = item->next) {
    auto* const format = static_cast<GdkPixbufFormat*>(item->data);
    if (!gdk.gdk_pixbuf_format_is_writable(format)) continue;
    gchar** const types = gdk.gdk_pixbuf_format_get_mime_types(format);
    for (gchar** type = types; *type; ++type) {
      if (mimeType != *type) continue;
      gchar* const name = gdk.gdk_pixbuf_format_get_name(format);
      found = name;
      gdk.g_free(name);
    }
    gdk.g_strfreev(types);
  }
  gdk.g_slist_free(formats);
  return found;
}

std::string EncodePicture(const Bitmap& picture, const std::string& mimeType) {
  const Gdk& gdk = GetGdk();
  // A copy, so that the caller's picture keeps its order of colours. Blue and red change places:
  // {1, 2, 3, 4} becomes {3, 2, 1, 4}.
  Bitmap turned = picture;
  for (Pixel& pixel : turned.pixels) std::swap(pixel[0], pixel[2]);
  gchar* bytes = nullptr;
  gsize size = 0;
  Error error;
  // A type without an encoder makes the saving fail, and Check() throws. The view lives until this
  // statement ends.
  error.Check(gdk.gdk_pixbuf_save_to_bufferv(ViewOf(turned).get(), &bytes, &size,
                                             FindPictureEncoder(mimeType).c_str(), nullptr, nullptr, &error));
  // The size is needed, since the file may contain zero bytes.
  std::string file(bytes, size);
  gdk.g_free(bytes);
  return file;
}

void DrawPicture(Bitmap& page, const Area& area, const Bitmap& picture, Drawing drawing) {
  // Also keeps the divisions below from a width or height of 0.
  if (picture.IsEmpty() || area.width <= 0 || area.height <= 0) return;
  const Gdk& gdk = GetGdk();
  // An area 200 wide makes a picture 100 wide twice as large. The offsets passed below equal the
  // area's corner, so the picture's first pixel lands there.
  const double scaleX = 1.0 * area.width / picture.width, scaleY = 1.0 * area.height / picture.height;
  const auto from = ViewOf(picture), to = ViewOf(page);
  if (drawing == Drawing::Replace) {
    gdk.gdk_pixbuf_scale(from.get(), to.get(), area.x, area.y, area.width, area.height, area.x, area.y,
                         scaleX, scaleY, GDK_INTERP_BILINEAR);
  } else {
    // 255 adds no transparency of its own: only the picture's alpha decides how much of the page
    // shows through.
    gdk.gdk_pixbuf_composite(from.get(), to.get(), area.x, area.y, area.width, area.height, area.x, area.y,
                             scaleX, scaleY, GDK_INTERP_BILINEAR, 255);
  }
}

}  // namespace kestro::platform
