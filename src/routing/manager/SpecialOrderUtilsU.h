#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "records/SpecialOrderDataTypesU.h"

// The files of special-order definitions.
namespace kestro {

class TUserFile;

// Tells the user that a file could not be read or written, where there is a user interface: the text of the
// special orders with this key.
void ShowFileError(std::string_view strKey);

// Nothing without a file, or from one that is damaged or of a later program: the next save keeps that.
//
// Rules are brought into the only form that servers take, which sets `bRepaired`: a gain is a limit order
// above the entry, a loss a stop-limit order below it.
std::vector<StrategyDefinitionRec> LoadStrategyDefinitionsFile(TUserFile& File, bool& bRepaired);
std::string WriteStrategyDefinitions(const std::vector<const StrategyDefinitionRec*>& lstDefinitions);

std::vector<StopDefinitionRec> LoadStopDefinitionFile(TUserFile& File);
std::string WriteStopDefinitions(const std::vector<const StopDefinitionRec*>& lstDefinitions);

}  // namespace kestro
