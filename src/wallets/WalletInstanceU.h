#pragma once

#include <cstdint>
#include <string>

#include "wallets/CopySubAccountRecords.h"

namespace kestro {

// A copy-trading service behind the routing server: between whose accounts it copies, and whether it is up.
class TWalletInstance final {
 public:
  explicit TWalletInstance(int64_t nInstanceID);  // not described yet
  explicit TWalletInstance(InstanceCopyRec InstanceRec);

  int64_t InstanceID() const { return m_Info.nInstanceID; }
  const std::string& Name() const { return m_Info.strInstanceName; }
  const InstanceCopyRec& Info() const { return m_Info; }
  TBrokerConnectionState ConnectionState() const { return m_LastCopyServiceState; }
  bool IsValid() const { return m_bIsValid; }  // described since the last connection
  void SetIsValid(bool value) { m_bIsValid = value; }

  void UpdateInfo(InstanceCopyRec InstanceRec);
  bool ChangeCopyState(TBrokerConnectionState NewState);  // whether it is another one
  std::string LogString() const;

 private:
  InstanceCopyRec m_Info;
  TBrokerConnectionState m_LastCopyServiceState = TBrokerConnectionState::hcsDisconnected;
  bool m_bIsValid = false;
};

}  // namespace kestro
