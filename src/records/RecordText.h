#pragma once

#include <initializer_list>
#include <string>
#include <type_traits>

#include "core/Format.h"
#include "core/KestroDateUtils.h"

// The log texts of records: labels and values in turn, written as they will read.
//
//   return RecordText(" AccountID=", strAccount, " WalletID=", nWalletID, " Until=", DateTimeToStr(dtUntil));
//
// Fields are named one by one on purpose: these records carry passwords, and no text may show one.
namespace kestro {

// Texts stand as they are, flags as "True" or "False", codes and whole numbers in decimal, other numbers and
// amounts in their shortest form.
class TRecordTextPart {
 public:
  template <class T>
  TRecordTextPart(const T& value) : m_Value(ToArgument(value)) {}  // NOLINT(google-explicit-constructor)

  void AppendTo(std::string& text) const;

 private:
  template <class T>
  static FormatArgument ToArgument(const T& value) {
    if constexpr (std::is_same_v<T, bool>) {
      return std::string_view(value ? "True" : "False");
    } else {
      return detail::ToFormatArgument(value);
    }
  }

  FormatArgument m_Value;
};

std::string JoinRecordText(std::initializer_list<TRecordTextPart> parts);

template <class... Parts>
std::string RecordText(const Parts&... parts) {
  return JoinRecordText({TRecordTextPart(parts)...});
}

// The codes of a list in decimal, each followed by a blank.
template <class List>
std::string CodeListText(const List& codes) {
  std::string text;
  for (const auto code : codes) text += std::to_string(static_cast<int>(code)) + ' ';
  return text;
}

// Times of day in the process-wide format, whole and without seconds.
std::string TimeText(TDateTime time);
std::string ShortTimeText(TDateTime time);
// "2024/05/17 10:30:00.125"
std::string TimestampText(TDateTime dateTime);

}  // namespace kestro
