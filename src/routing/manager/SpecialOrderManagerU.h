#pragma once

#include <map>
#include <string>
#include <string_view>

#include "core/IgnoreCase.h"
#include "logging/ListSubscriberU.h"
#include "records/SpecialOrderDataTypesU.h"
#include "routing/manager/ISpecialOrderManager.h"
#include "routing/manager/UserFile.h"

namespace kestro {

// Is told of the definitions of strategies, and of those of stops (`bStrategy` false).
class ISpecialOrderStrategyNotifiable {
 public:
  virtual void DefinitionAdded(const std::string& strName, bool bStrategy) = 0;
  virtual void DefinitionChanged(const std::string& strName, bool bStrategy) = 0;

 protected:
  ~ISpecialOrderStrategyNotifiable() = default;
};

// The strategies and stops that the user has defined, by name without regard to case. Each kind has a file,
// which is written at every change.
//
// It lives on the connector thread and takes the routing lock where it changes something; the operations of
// the interface, which hosts' threads reach through their orders, are called with the lock held.
class TSpecialOrderManager final : public ISpecialOrderManager {
 public:
  TSpecialOrderManager();  // reads the files
  TSpecialOrderManager(const TSpecialOrderManager&) = delete;
  TSpecialOrderManager& operator=(const TSpecialOrderManager&) = delete;

  // In place of one of that name.
  void AddDefinition(StrategyDefinitionRec Definition);
  void AddStopDefinition(StopDefinitionRec Definition);
  const StopDefinitionRec* GetStopDefinition(std::string_view strName) const;

  void AddNotifiable(ISpecialOrderStrategyNotifiable* Notifiable) { m_lstNotifiables.Add(Notifiable); }
  void RemoveNotifiable(ISpecialOrderStrategyNotifiable* Notifiable) { m_lstNotifiables.Remove(Notifiable); }

  // ISpecialOrderManager
  const StrategyDefinitionRec* GetStrategyDefinition(std::string_view strName) const override;
  void PopulateStopRules(StrategyDefinitionRec& OCODefinition, std::string& strMessage) const override;
  bool ValidateGainLoss(int64_t nQtd, const TAssetIdentifier& AssetID, std::string_view strEntyExitStrategy,
                        const StrategyDefinitionRec* ClientDefinition, std::string& strMsg,
                        double dPrice) const override;

 private:
  template <class Record>
  using TDefinitions = std::map<std::string, Record, TIgnoreCase>;

  template <class Record>
  void Add(TDefinitions<Record>& definitions, Record Definition, bool bStrategy);
  void LoadStrategyDefinitionsFromFile();
  void LoadStopDefinitionsFromFile();
  void SaveStrategyDefinitionsToFile();
  void SaveStopDefinitionsToFile();

  TListSubscriber<ISpecialOrderStrategyNotifiable> m_lstNotifiables;
  TDefinitions<StrategyDefinitionRec> m_lstStrategyDefinitions;
  TDefinitions<StopDefinitionRec> m_lstStopDefinitions;
  TUserFile m_StrategyFile, m_StopFile;
};

}  // namespace kestro
