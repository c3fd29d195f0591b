#pragma once

#include <initializer_list>
#include <string>
#include <type_traits>

#include "core/Format.h"
#include "core/GlobalTimeUtilsU.h"
#include "logging/LogU.h"

// The log texts of records: labels and values in turn, written as they will read.
//
//   return RecordText({" AccountID=", strAccount, " WalletID=", nWalletID, " Until=",
//   DateTimeText(dtUntil)});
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
      return BoolToText(value);
    } else {
      return detail::ToFormatArgument(value);
    }
  }

  FormatArgument m_Value;
};

std::string RecordText(std::initializer_list<TRecordTextPart> parts);

}  // namespace kestro
