#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <iterator>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/KestroTimerU.h"
#include "info/InfoDecoder.h"
#include "logging/LogU.h"
#include "net/ProtocolFieldDecoderU.h"

// What the services for communities on the Info connection have in common: frames, texts and entries,
// requests that wait, files that travel in parts.
namespace kestro {

class TInfoClientProcessor;

inline constexpr size_t kMaxCommunityFrame = 3072;  // to the server

class TCommunityDecoder : public IInfoDecoder {
 public:
  // What a frame does wrong ends with this frame.
  void ProcessMessage(std::string_view frame) final;

 protected:
  TCommunityDecoder(TInfoClientProcessor& parent, std::string_view className,
                    PerformanceLogType performanceArea = PerformanceLogType::pltKestro)
      : m_Parent(parent), m_strName(className), m_PerformanceArea(performanceArea) {}

  // The fields stand behind the type.
  virtual void ProcessAnswer(uint8_t type, TProtocolFieldDecoder& fields) = 0;
  virtual uint8_t ReadType(TProtocolFieldDecoder& fields) { return fields.GetByteFromBuffer(); }
  // The texts of a message that took long and of one whose handler threw; services write them differently.
  virtual std::string SlowText(uint8_t type) const { return MessageText(type); }
  virtual void AnswerFailed(uint8_t type, const std::exception& error);
  std::string LogFailure(uint8_t type, const std::exception& error) const;  // gives its line

  bool CanSend() const;
  bool Send(const std::string& frame);       // whether it has left whole
  void Log(std::string_view text) const;     // on the connection log; these begin with the class name
  void Report(std::string_view text) const;  // as a failure

  TInfoClientProcessor& m_Parent;
  const std::string m_strName;

 private:
  static std::string MessageText(uint8_t type);

  const PerformanceLogType m_PerformanceArea;
};

// What answers one type of frame:
//
//   static constexpr TAnswer<T> kAnswers[] = {{1, &T::ProcessRequestResult}, ...};
//   CallAnswer(*this, kAnswers, type, fields);
template <class Decoder>
struct TAnswer {
  uint8_t nType;
  void (Decoder::*Process)(TProtocolFieldDecoder& fields);
};
template <class Decoder, size_t Count>
void CallAnswer(Decoder& decoder, const TAnswer<Decoder> (&answers)[Count], uint8_t type,
                TProtocolFieldDecoder& fields) {
  const auto answer = std::ranges::find(answers, type, &TAnswer<Decoder>::nType);
  if (answer != std::end(answers)) (decoder.*answer->Process)(fields);
}

std::string ReadText(TProtocolFieldDecoder& fields);  // UTF-8; empty, with a report, when it is none
inline bool ReadFlag(TProtocolFieldDecoder& fields) { return fields.GetByteFromBuffer() != 0; }
template <class Code>
Code ReadCode(TProtocolFieldDecoder& fields) {
  return static_cast<Code>(fields.GetByteFromBuffer());
}
template <class Code>
Code ReadCodeUpTo(TProtocolFieldDecoder& fields, Code last) {  // 255 for those above
  const Code code = ReadCode<Code>(fields);
  return code <= last ? code : static_cast<Code>(255);
}
// What each service tells of a channel first. The answer is the id of the request, -1 for none.
template <class Channel>
int64_t ReadChannelBasics(TProtocolFieldDecoder& fields, Channel& channel) {
  channel.nChannelID = fields.GetInt64FromBuffer2();
  const int64_t request = fields.GetInt64FromBuffer2();
  channel.strName = ReadText(fields);
  channel.ChannelType = ReadCode<decltype(channel.ChannelType)>(fields);
  channel.nPhotoChecksum = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  channel.nDirectUserID = fields.GetInt64FromBuffer2();
  channel.nThumbnailChecksum = static_cast<uint32_t>(fields.GetSimpleIntegerFromBuffer());
  return request;
}
inline bool HasMore(const TProtocolFieldDecoder& fields) {
  return fields.RemainingSize() > 0 && !fields.Failed();
}
// So many, or all there are.
std::vector<int64_t> ReadIDs(TProtocolFieldDecoder& fields, std::optional<size_t> count = {});

// Reads an entry that begins with its length of 16 bits, which counts itself or not. What a newer server adds
// at its end is left alone; an entry that is shorter than what has to be there damages the frame.
template <class Read>
void ReadEntry(TProtocolFieldDecoder& fields, Read&& read, bool countsItself = true) {
  const size_t length = fields.GetSimpleWordFromBuffer(), counted = countsItself ? 2 : 0;
  if (length < counted) return fields.Fail();
  TProtocolFieldDecoder entry(fields.GetBytes(length - counted));
  if (fields.Failed()) return;
  read(entry);
  if (entry.Failed()) fields.Fail();
}
// A number of entries after their count of 16 bits.
template <class Read>
void ReadEntries(TProtocolFieldDecoder& fields, Read&& read) {
  for (uint16_t count = fields.GetSimpleWordFromBuffer(); count > 0 && HasMore(fields); --count) {
    ReadEntry(fields, read);
  }
}

// Requests until their answer is there, by their nRequestID, in the order in which they were made. References
// stay valid until the request ends.
template <class Request>
class TPendingRequests {
 public:
  Request& Add(Request request, bool first = false) {
    return *m_List.insert(first ? m_List.begin() : m_List.end(), std::move(request));
  }
  Request* Find(int64_t id) {
    return id < 0 ? nullptr : FindIf([id](const Request& request) { return request.nRequestID == id; });
  }
  template <class Predicate>
  Request* FindIf(Predicate&& isWanted) {
    const auto found = std::ranges::find_if(m_List, isWanted);
    return found != m_List.end() ? &*found : nullptr;
  }
  std::optional<Request> Take(int64_t id) {
    const Request* const request = Find(id);
    if (!request) return std::nullopt;
    const auto found = std::ranges::find_if(m_List, [&](const Request& one) { return &one == request; });
    std::optional<Request> taken(std::move(*found));
    m_List.erase(found);
    return taken;
  }
  void TakeFirst() { m_List.pop_front(); }
  std::list<Request> TakeAll() { return std::exchange(m_List, {}); }
  // For loops whose steps end requests or make new ones.
  template <class Predicate>
  std::vector<int64_t> IDsIf(Predicate&& isWanted) const {
    std::vector<int64_t> ids;
    for (const Request& request : m_List) {
      if (isWanted(request)) ids.push_back(request.nRequestID);
    }
    return ids;
  }
  template <class Predicate>
  void RemoveIf(Predicate&& isUnwanted) {
    m_List.remove_if(isUnwanted);
  }

  bool Empty() const { return m_List.empty(); }
  size_t Size() const { return m_List.size(); }
  auto begin() { return m_List.begin(); }
  auto end() { return m_List.end(); }

 private:
  std::list<Request> m_List;
};

// Files that come from the server in parts, by the numbers of their requests.
class TFileDownloads {
 public:
  // False when the file is longer than any should be: it ends here, and nothing of it is kept.
  bool Add(int64_t request, std::string_view part) {
    std::string& file = m_dctFiles[request];
    if (file.size() + part.size() > MostBytes) {
      m_dctFiles.erase(request);
      return false;
    }
    file += part;
    return true;
  }
  // The part that is here, from which the server can go on.
  std::string_view Of(int64_t request) const {
    const auto file = m_dctFiles.find(request);
    return file != m_dctFiles.end() ? std::string_view(file->second) : std::string_view();
  }
  std::string Take(int64_t request) {
    const auto file = m_dctFiles.extract(request);
    return file ? std::move(file.mapped()) : std::string();
  }
  void Clear() { m_dctFiles.clear(); }

  static inline constinit std::atomic<size_t> MostBytes{size_t{256} << 20};  // for tests

 private:
  std::map<int64_t, std::string> m_dctFiles;
};

// A file on its way to the server, in bursts of up to four parts. The server confirms the fourth before more
// follow, and the whole file.
struct TFilePart {
  int64_t nPosition;
  size_t nSize;
  bool bFirst, bLast, bConfirm;
};
enum class TFileBurst : uint8_t { Waiting, Finished, Failed };
// The position moves on only behind what has left whole.
template <class SendPart>
TFileBurst SendFileBurst(int64_t fileSize, int64_t& position, size_t partSize, SendPart&& send) {
  for (int number = 1;; ++number) {
    const int64_t left = std::max<int64_t>(fileSize - position, 0);
    const auto size = static_cast<size_t>(std::min<int64_t>(left, static_cast<int64_t>(partSize)));
    const bool last = static_cast<int64_t>(size) == left, confirm = number == 4 && !last;
    if (!send(TFilePart{position, size, position == 0, last, confirm})) return TFileBurst::Failed;
    position += static_cast<int64_t>(size);
    if (last || confirm) return last ? TFileBurst::Finished : TFileBurst::Waiting;
  }
}

// ".pdf"; nothing when the name, which comes from outside, has no plain extension.
std::string ExtensionOf(std::string_view fileName);
std::string ExtensionOfImage(std::string_view bytes);  // by what it holds; ".dat" for kinds not known

// For those who write the servers.
void ShowToDeveloper(std::string_view title, std::string text);

// The time limits of these services, in seconds; tests can make the seconds shorter.
inline constinit std::atomic<uint32_t> g_nCommunitySecond{1'000};  // ms
inline void StartCountdown(TKestroTimer& timer, uint32_t seconds) {
  timer.SetEnabled(false);
  timer.SetInterval(seconds * g_nCommunitySecond);
  timer.SetEnabled(true);
}

// Makes the library speak with these services.
void StartCommunityServices();

}  // namespace kestro
