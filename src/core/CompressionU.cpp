#include "core/CompressionU.h"

#include <zlib.h>

#include <algorithm>
#include <memory>
#include <stdexcept>

namespace kestro {

std::optional<std::string> Inflate(std::string_view data, size_t limit) {
  z_stream stream{};
  if (inflateInit(&stream) != Z_OK) throw std::runtime_error("inflateInit failed");
  const std::unique_ptr<z_stream, int (*)(z_stream*)> guard(&stream, inflateEnd);
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
  stream.avail_in = static_cast<uInt>(data.size());

  std::string result;
  int state = Z_OK;
  while (state == Z_OK) {
    const size_t done = result.size();
    result.resize(std::min(limit, std::max<size_t>({1024, data.size() * 4, done * 2})));
    stream.next_out = reinterpret_cast<Bytef*>(&result[done]);
    stream.avail_out = static_cast<uInt>(result.size() - done);
    state = inflate(&stream, Z_NO_FLUSH);
    result.resize(result.size() - stream.avail_out);
  }
  if (state != Z_STREAM_END) return std::nullopt;
  return result;
}

std::string Deflate(std::string_view data, int level) {
  uLongf size = compressBound(static_cast<uLong>(data.size()));
  std::string result(size, '\0');
  if (compress2(reinterpret_cast<Bytef*>(result.data()), &size, reinterpret_cast<const Bytef*>(data.data()),
                static_cast<uLong>(data.size()), level) != Z_OK) {
    throw std::runtime_error("compress2 failed");
  }
  result.resize(size);
  return result;
}

}  // namespace kestro
