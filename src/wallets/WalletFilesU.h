#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "records/WalletRecords.h"

// The wallets of the user and the strategies marked as favourites, as they outlast a run in the files
// Position.dat and Favorites.dat. Other programs of the family share them: their layout is fixed.
namespace kestro {

std::string PackWallets(std::span<const TNewWallet* const> Wallets);
std::string PackFavorites(const std::vector<FavoriteStrat>& lstFavorites);
// Of any version; what stands before a damage. What fails goes to the log.
std::vector<TNewWallet> UnpackWallets(std::string_view content);
std::vector<FavoriteStrat> UnpackFavorites(std::string_view content);

// Whole files. One of a later version is kept beside the one that replaces it.
std::vector<TNewWallet> LoadFromFile();
std::vector<FavoriteStrat> LoadFavoritesFromFile();
void SaveToFile(std::string_view content);
void SaveFavoritesToFile(std::string_view content);

}  // namespace kestro
