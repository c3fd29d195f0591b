/*
 * Turns wallets and favourites into bytes and back, and moves those bytes to and from their files.
 * One template names the fields of a record in file order and runs with either a TFieldWriter or a
 * TFieldReader, so both directions follow the same layout. Packing puts a count and a version byte
 * in front; unpacking reads that version and hands it to the templates, which skip what an older
 * file lacks. Loading and saving catch their failures and log them, so a caller gets the records
 * read so far, or nothing, but no exception.
 */
#include "wallets/WalletFilesU.h"

#include <charconv>
#include <filesystem>
#include <type_traits>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// These are the versions written and also the highest ones read. A new field needs a higher number
// here and a matching version test in the field template. Unpack also tells wallets from
// favourites by comparing with kWalletVersion, so the two numbers must stay different.
constexpr uint8_t kWalletVersion = 8, kFavoriteVersion = 1;

// An empty name gives the folder itself, which is how Save gets the path it has to create.
std::string PathOf(std::string_view name) {
  return GetModuleFolder() + "roteamento/Wallets/" + std::string(name);
}

// The fields of a record in their order, for writing and for reading alike: codes in one byte, numbers in
// their own width, texts in UTF-16 after their byte count.
class TFieldWriter final {
 public:
  // Lets the shared templates leave out, at compile time, code that would assign to the const
  // fields of a record being written.
  static constexpr bool kReads = false;
  template <class... Fields>
  void operator()(const Fields&... fields) {
    (Put(fields), ...);
  }
  std::string TakeBytes() { return m_Writer.TakeBytes(); }

 private:
  template <class T>
  void Put(const T& field) {
    if constexpr (std::is_same_v<T, std::string>) {
      m_Writer.Write(std::string_view(field));
    } else if constexpr (std::is_enum_v<T>) {
      // The width in the file is that of the underlying type. Giving an enum another underlying
      // type would move everything behind it.
      m_Writer.Write(static_cast<std::underlying_type_t<T>>(field));
    } else if constexpr (std::is_same_v<T, bool>) {
      m_Writer.Write(static_cast<uint8_t>(field));
    } else {
      m_Writer.Write(field);
    }
  }

  TBinaryWriter m_Writer{TTextEncoding::Utf16};
};

class TFieldReader final {
 public:
  static constexpr bool kReads = true;
  explicit TFieldReader(std::string_view content) : m_Reader(content, TTextEncoding::Utf16) {}
  template <class... Fields>
  void operator()(Fields&... fields) {
    (Get(fields), ...);
  }
  // As many as the file can hold
  size_t ReadCount(size_t leastBytes) {
    // leastBytes is the smallest size one entry can have and must not be 0. With 40 bytes left and
    // 8 per entry, a count of 5 passes and 6 throws, so a damaged count is stopped before a vector
    // of that size is allocated.
    const auto count = m_Reader.Read<int32_t>();
    if (count < 0 || static_cast<size_t>(count) > m_Reader.Remaining() / leastBytes)
      throw EStreamError("Invalid count " + std::to_string(count));
    return static_cast<size_t>(count);
  }

 private:
  template <class T>
  void Get(T& field) {
    if constexpr (std::is_same_v<T, std::string>) {
      field = m_Reader.ReadString();
    } else if constexpr (std::is_enum_v<T>) {
      field = static_cast<T>(m_Reader.Read<std::underlying_type_t<T>>());
    } else if constexpr (std::is_same_v<T, bool>) {
      field = m_Reader.ReadBoolean();
    } else {
      field = m_Reader.Read<T>();
    }
  }

  TBinaryReader m_Reader;
};

template <class File, class Id>
void Low32(File& file, Id& id) {
  // The copy is needed because a record being written is const. Only the lower 32 bits reach the
  // file, and reading widens them again to the type of the id.
  auto low = static_cast<int32_t>(id);
  file(low);
  if constexpr (File::kReads) id = low;
}

// User ids were texts once.
void IdFromText(TFieldReader& file, int64_t& id, bool bMayBeEmpty) {
  std::string text;
  file(text);
  // from_chars leaves the value alone when it finds no digits, so this 0 is the result for an
  // empty text that is allowed.
  id = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), id);
  // The whole text must be used up: "123" gives 123, while "12a" stops at the letter and throws,
  // as does a number too large for 64 bits.
  const bool isNumber = error == std::errc() && end == text.data() + text.size();
  if (!isNumber && !(bMayBeEmpty && text.empty())) throw EStreamError("'" + text + "' is no number");
}

// In 64 bits, or as it was before version 3
template <class File, class Id>
void UserID(File& file, Id& id, int version) {
  if constexpr (File::kReads) {
    // An empty text is accepted here and gives 0. The writer has no such branch, since it passes
    // the current version and IdFromText takes a reader only.
    if (version < 3) return IdFromText(file, id, true);
  }
  file(id);
}
template <class File, class Id>
void WalletID(File& file, Id& id, int version) {
  version < 3 ? Low32(file, id) : file(id);
}

// The key of the map is not written. The reader gets it back from the first asset of the class, so
// the assets under one key must carry that key as their actType.
void AssetClasses(TFieldWriter& file, const TAssetsPerClass& classes) {
  file(static_cast<int32_t>(classes.size()));
  for (const auto& [type, assets] : classes) {
    file(static_cast<int32_t>(assets.size()));
    for (const TradedAssetRec& asset : assets) file(asset.nBolsa, asset.strTicker, asset.actType);
  }
}
void AssetClasses(TFieldReader& file, TAssetsPerClass& classes) {
  // Each class takes at least the four bytes of its own count, which bounds how many there can be.
  for (size_t left = file.ReadCount(sizeof(int32_t)); left > 0; --left) {
    // An asset has three fields of at least one byte each, hence the 3.
    std::vector<TradedAssetRec> assets(file.ReadCount(3));
    for (TradedAssetRec& asset : assets) file(asset.nBolsa, asset.strTicker, asset.actType);
    // Without an asset there is nothing to take the class from, so an empty class written to the
    // file does not come back.
    if (assets.empty()) continue;
    // Copied out before the vector is moved away. If the same class comes twice, the later one
    // replaces the earlier.
    const TAssetClassType type = assets.front().actType;
    classes[type] = std::move(assets);
  }
}

void Brokers(TFieldWriter& file, const std::vector<TBrokerID>& brokers) {
  file(static_cast<int32_t>(brokers.size()));
  for (const TBrokerID broker : brokers) file(broker);
}
void Brokers(TFieldReader& file, std::vector<TBrokerID>& brokers) {
  brokers.resize(file.ReadCount(sizeof(TBrokerID)));
  for (TBrokerID& broker : brokers) file(broker);
}

template <class File, class Wallet>
void CopyFields(File& file, Wallet& w) {
  // Versions 1 and up share this block, so a change of order here would break the reading of each
  // of them. Version 0 holds just some of these fields, in an order of its own.
  file(w.dDailyLossLimit, w.dMonthlyLossLimit, w.dDailyGainLimit, w.dDailyDrawdown, w.dMonthlyDrawdown,
       w.dMultiplier, w.cosEntryStrategy, w.dEntrySpread, w.nEntrySpreadTimer, w.cosOutStrategy, w.dOutSpread,
       w.nOutSpreadTimer, w.bCopyWhenFollow, w.bFollowInverted);
}

// From version 2 on. Each later version has added fields.
template <class File, class Wallet>
void WalletFields(File& file, Wallet& w, int version) {
  file(w.nInstanceID);
  WalletID(file, w.nWalletID, version);
  file(w.strWalletName);
  // Added fields stand in the middle of the record, not at its end. A version 5 file, for example,
  // has the admin chat below but goes straight from the wallet name to the type.
  if (version >= 6) file(w.strStrategyName);
  file(w.wtWallet);
  UserID(file, w.nUserID, version);
  file(w.nBrokerID, w.strAccountID, w.strSubAccountID, w.dOperationalLimit, w.dMarginFutures, w.dMarginSpot,
       w.dMarginOptions, w.dtStartOperation, w.dtEndOperation, w.bAllowSpot, w.bAllowFuture, w.bAllowOptions,
       w.bAllowOptionSell, w.bVisible, w.bEnabled);
  Low32(file, w.nChatID);
  if (version >= 5) Low32(file, w.nChatAdminID);
  file(w.dCostToFollow, w.nMaxFollowers, w.dRecommendedFinancial, w.dMinimumFinancial,
       w.strWalletDescription);
  AssetClasses(file, w.dctAssets);
  Brokers(file, w.lstAllowedBrokers);
  UserID(file, w.nSignalUserID, version);
  WalletID(file, w.nSignalWalletID, version);
  // In a version 2 file these are absent, and nSignalBrokerID keeps the None that ReadWallet has
  // set.
  if (version >= 3) file(w.nSignalBrokerID, w.strSignalAccountID, w.strSignalSubAccountID);
  file(w.wssStatus, w.pcCurrency);
  CopyFields(file, w);
  bool isPlayedOnFollow = false;  // always written so
  // The reader takes this byte and drops it. It has to stay, or the fields behind it would be read
  // one byte too early.
  if (version >= 4) file(isPlayedOnFollow);
  if (version >= 7) file(w.strTitular);
  if (version >= 8) file(w.bFromThisLicense);
}

void WalletFieldsV1(TFieldReader& file, TNewWallet& w) {
  Low32(file, w.nWalletID);
  file(w.strWalletName, w.wtWallet);
  IdFromText(file, w.nUserID, true);
  file(w.nBrokerID, w.strAccountID, w.strSubAccountID);
  // Unlike the user's own id above, this one must be a number: an empty text throws and so ends
  // the reading of the file.
  IdFromText(file, w.nSignalUserID, false);
  Low32(file, w.nSignalWalletID);
  file(w.wssStatus, w.bVisible, w.bEnabled);
  Low32(file, w.nChatID);
  file(w.dCostToFollow, w.nMaxFollowers, w.dRecommendedFinancial, w.dMinimumFinancial, w.strWalletDescription,
       w.pcCurrency);
  CopyFields(file, w);
}

void WalletFieldsV0(TFieldReader& file, TNewWallet& w) {
  Low32(file, w.nWalletID);
  file(w.strWalletName, w.wtWallet);
  IdFromText(file, w.nUserID, true);
  // dStopEscudo, nQtdBMFMini and nQtdBMFFull are in this layout alone; the later ones neither read
  // nor write them.
  file(w.nBrokerID, w.strAccountID, w.strSubAccountID, w.dDailyLossLimit, w.dDailyGainLimit, w.dMarginSpot,
       w.dStopEscudo, w.dtStartOperation, w.dtEndOperation, w.bFollowInverted, w.dEntrySpread,
       w.nEntrySpreadTimer, w.nQtdBMFMini, w.nQtdBMFFull);
}

TNewWallet ReadWallet(TFieldReader& file, uint8_t version) {
  TNewWallet wallet;
  // Set before reading because versions 0 to 2 do not hold this field; from version 3 on the file
  // overwrites it. The message id below is in none of the layouts.
  wallet.nSignalBrokerID = TBrokerID::None;
  wallet.nMessageID = {};
  if (version == 0) {
    WalletFieldsV0(file, wallet);
  } else if (version == 1) {
    WalletFieldsV1(file, wallet);
  } else {
    WalletFields(file, wallet, version);
  }
  return wallet;
}

template <class File, class Favorite>
void FavoriteFields(File& file, Favorite& favorite, int version) {
  file(favorite.nInstanceID, favorite.nUserID, favorite.nWalletID, favorite.nBrokerID);
  // Version 0 ends after the four fields above, so such a favourite keeps the account texts it was
  // made with.
  if (version >= 1) file(favorite.strAccountID, favorite.strSubAccountID);
}

FavoriteStrat ReadFavorite(TFieldReader& file, uint8_t version) {
  FavoriteStrat favorite;
  FavoriteFields(file, favorite, version);
  return favorite;
}

// How many there are and their version, then one record after the other. What follows the last is not read.
template <class Record>
std::vector<Record> Unpack(std::string_view operation, std::string_view content, uint8_t lastVersion,
                           Record (*read)(TFieldReader&, uint8_t)) {
  const std::string where = "TWalletManager." + std::string(operation);
  // Lives outside the guarded lambda, so what was read before a failure is still returned. If the
  // fourth of ten records is damaged, the first three come back; the fourth is not added, since
  // push_back runs after its read has finished.
  std::vector<Record> records;
  // Captured by reference and replaced once the version is known, so the logged prefix tells how
  // far the reading got.
  std::string error = where + " : ";
  const auto readAll = [&] {
    TFieldReader file(content);
    int32_t count = 0;
    uint8_t version = 0;
    file(count, version);
    LogRoteamento(RecordText(where, " : nCount=", count, " nVersion=", version));
    if (version > lastVersion) return;
    // Picks out the wallets, not the favourites. The number in the text stops at 6: version 2 logs
    // V2, version 8 logs V6.
    if (lastVersion == kWalletVersion && version >= 2)
      error = where + "V" + std::to_string(std::min<int>(version, 6)) + " : Exception=";
    // The first damage ends it: nobody knows where the next record begins.
    for (; count > 0; --count) records.push_back(read(file, version));
  };
  platform::Guard(readAll, [&] { LogError(error + CurrentExceptionText()); });
  return records;
}

template <class Record>
std::vector<Record> Load(std::string_view name, std::string_view operation, uint8_t lastVersion,
                         std::vector<Record> (*unpack)(std::string_view)) {
  // The version byte stands right behind the four-byte count, as Unpack reads it.
  constexpr size_t kVersionAt = sizeof(int32_t);
  const std::string where = "TWalletManager." + std::string(operation) + " : ", path = PathOf(name);
  LogRoteamento(where + "START");
  std::vector<Record> records;
  const auto load = [&] {
    // A file that is not there is no error and gives an empty list.
    if (!platform::FileExists(path)) return;
    const std::string content = platform::ReadWholeFile(path);
    records = unpack(content);
    // A file of four bytes or fewer has no version byte to look at. The cast matters where char is
    // signed: a byte of 200 would otherwise compare as -56.
    const bool isLater =
        content.size() > kVersionAt && static_cast<uint8_t>(content[kVersionAt]) > lastVersion;
    if (isLater)  // this run will write one that it can read
      std::filesystem::rename(platform::NativePath(path), platform::NativePath(path + ".later"));
  };
  platform::Guard(load, [&] { LogError(where + CurrentExceptionText()); });
  LogRoteamento(where + "END");
  return records;
}

void Save(std::string_view name, std::string_view operation, std::string_view content) {
  const std::string where = "TWalletManager." + std::string(operation) + " : ", path = PathOf(name);
  LogRoteamento(where + "START");
  const auto save = [&] {
    // The count and version for the log are read back from the packed bytes, so the caller need
    // not pass them.
    TBinaryReader head(content);
    const auto count = head.Read<int32_t>();
    LogRoteamento(RecordText(where, "nCount=", count, " nVersion=", head.ReadByte()));
    // The folder has to exist before the file in it can be written.
    platform::CreateFolders(PathOf(""));
    platform::WriteWholeFile(path, content);
  };
  platform::Guard(save, [&] { LogError(where + CurrentExceptionText()); });
  LogRoteamento(where + "END");
}

}  // namespace

std::string PackWallets(std::span<const TNewWallet* const> Wallets) {
  TFieldWriter file;
  // This head is written for an empty list too. The pointers that follow must not be null, as each
  // is dereferenced.
  file(static_cast<int32_t>(Wallets.size()), kWalletVersion);
  for (const TNewWallet* const wallet : Wallets) WalletFields(file, *wallet, kWalletVersion);
  return file.TakeBytes();
}

std::string PackFavorites(const std::vector<FavoriteStrat>& lstFavorites) {
  TFieldWriter file;
  file(static_cast<int32_t>(lstFavorites.size()), kFavoriteVersion);
  for (const FavoriteStrat& favorite : lstFavorites) FavoriteFields(file, favorite, kFavoriteVersion);
  return file.TakeBytes();
}

std::vector<TNewWallet> UnpackWallets(std::string_view content) {
  return Unpack("LoadFromFile", content, kWalletVersion, ReadWallet);
}
std::vector<FavoriteStrat> UnpackFavorites(std::string_view content) {
  return Unpack("LoadFavoritesFromFile", content, kFavoriteVersion, ReadFavorite);
}

std::vector<TNewWallet> LoadFromFile() {
  return Load("Position.dat", "LoadFromFile", kWalletVersion, UnpackWallets);
}
std::vector<FavoriteStrat> LoadFavoritesFromFile() {
  return Load("Favorites.dat", "LoadFavoritesFromFile", kFavoriteVersion, UnpackFavorites);
}

void SaveToFile(std::string_view content) { Save("Position.dat", "SaveToFile", content); }
void SaveFavoritesToFile(std::string_view content) { Save("Favorites.dat", "SaveFavoritesToFile", content); }

}  // namespace kestro
