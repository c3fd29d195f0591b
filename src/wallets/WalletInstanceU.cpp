/*
 * Keeps what is known of one copy instance and the last state of its connection. An instance made
 * from its number alone stays invalid until UpdateInfo brings the full record.
 */
#include "wallets/WalletInstanceU.h"

#include <utility>

#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

std::string NamesOf(const std::vector<InstanceBroker>& brokers) {
  std::string text = "[";
  // The text already holds the bracket, so a length above 1 means that a name stands before and a
  // comma is due.
  for (const InstanceBroker& broker : brokers) text += (text.size() > 1 ? "," : "") + broker.strBrokerName;
  return text + "]";
}

}  // namespace

TWalletInstance::TWalletInstance(int64_t nInstanceID) {
  m_Info.nInstanceID = nInstanceID;
  m_Info.apType = TFollowType::CopyInvest;
  LogRoteamento("TWalletInstance.Create : " + LogString());
}

TWalletInstance::TWalletInstance(InstanceCopyRec InstanceRec) {
  // Goes through UpdateInfo so that the instance becomes valid at once; creation therefore logs
  // twice.
  UpdateInfo(std::move(InstanceRec));
  LogRoteamento("TWalletInstance.Create : " + LogString());
}

void TWalletInstance::UpdateInfo(InstanceCopyRec InstanceRec) {
  m_Info = std::move(InstanceRec);
  m_bIsValid = true;
  LogRoteamento("TWalletInstance.UpdateInfo : " + LogString());
}

bool TWalletInstance::ChangeCopyState(TBrokerConnectionState NewState) {
  // Stores the new state and hands back the old one in a single step. As an instance starts
  // disconnected, a first report of hcsDisconnected returns false and logs nothing.
  const TBrokerConnectionState old = std::exchange(m_LastCopyServiceState, NewState);
  if (old == NewState) return false;
  LogRoteamento("TWalletInstance.ChangeCopyState : OldState=" + BrokerConnectionStateToString(old) +
                " NewState=" + BrokerConnectionStateToString(NewState));
  return true;
}

std::string TWalletInstance::LogString() const {
  return RecordText("InstanceID=", InstanceID(), " lstBrokersSignal=", NamesOf(m_Info.lstBrokerSignal),
                    " lstBrokersFollow=", NamesOf(m_Info.lstBrokerFollow),
                    " apType=", FollowTypeToString(m_Info.apType));
}

}  // namespace kestro
