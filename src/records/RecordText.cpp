/*
 * Turns each part of a record's log text into characters and joins the parts in the order given,
 * with nothing put between them, so labels carry their own blanks and equals signs.
 */
#include "records/RecordText.h"

namespace kestro {

void TRecordTextPart::AppendTo(std::string& text) const {
  std::visit(
      [&](const auto& value) {
        using T = std::decay_t<decltype(value)>;
        if constexpr (std::is_same_v<T, std::string_view>) {
          text += value;
        } else if constexpr (std::is_integral_v<T>) {
          // Flags don't come this way: the constructor has already made them "True" or "False", so
          // a number here is a real code or count.
          text += std::to_string(value);
        } else if constexpr (std::is_same_v<T, Currency>) {
          text += FloatToStr(value.ToDouble());
        } else {
          text += FloatToStr(value);
        }
      },
      m_Value);
}

std::string JoinRecordText(std::initializer_list<TRecordTextPart> parts) {
  std::string text;
  for (const TRecordTextPart& part : parts) part.AppendTo(text);
  return text;
}

std::string TimeText(TDateTime time) { return FormatDateTime(GetFormatSettings().LongTimeFormat, time); }
std::string ShortTimeText(TDateTime time) { return FormatDateTime("hh:mm", time); }
std::string TimestampText(TDateTime dateTime) { return FormatDateTime("yyyy/mm/dd hh:mm:ss.zzz", dateTime); }

}  // namespace kestro
