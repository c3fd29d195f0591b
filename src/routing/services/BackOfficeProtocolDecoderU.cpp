#include "routing/services/BackOfficeProtocolDecoderU.h"

#include <utility>

#include "logging/ExceptionObjectU.h"
#include "logging/FmtBlock.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/RecordText.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellFrameU.h"
#include "routing/services/PackedEntriesU.h"

namespace kestro {

using krell::Ansi;
using krell::LongBytes;
using krell::NameBytes;
using krell::Unused;

struct TBackOfficeProtocolDecoder::TAnswerKind {
  uint8_t nSubType;
  void (TBackOfficeProtocolDecoder::*Handler)(TBroker& broker, TKrellFields& fields);
};

void TBackOfficeProtocolDecoder::AddTo(TKrellClientProcessor& processor) {
  constexpr uint8_t kFrame = 7, kService = 1;
  processor.AddDecoder(std::make_unique<TBackOfficeProtocolDecoder>(processor), {kFrame}, {kService});
  AddBackOfficeRequests(processor);
}

void TBackOfficeProtocolDecoder::ServiceStateChange(uint8_t, const KrellServiceStateRec& State) {
  ReportState(WM_BACKOFFICE_CONNECTION_STATE, State);
}

void TBackOfficeProtocolDecoder::ProcessMessage(std::string_view frame) {
  using Self = TBackOfficeProtocolDecoder;
  static constexpr TAnswerKind kKinds[] = {
      {2, &Self::ProcessBackOfficeErrorMessageResult},
      {100, &Self::ProcessPositionList},
      {101, &Self::ProcessBrokerBackOfficeDesc},
      {102, &Self::ProcessNotasList},
      {103, &Self::ProcessBMFNotas},
      {104, &Self::ProcessBovespaNotas},
      {105, &Self::ProcessBackOfficeExtratoCCResult},
      {106, &Self::ProcessFinancialBalance},
      {107, &Self::ProcessProventos},
      {108, &Self::ProcessCorretagem},
      {109, &Self::DecodeBackOfficeAccountDesc},
      {110, &Self::ProcessUserTitles},
      {114, &Self::ProcessRLPConfirmation},
      {122, &Self::ProcessAccountLeverages},
      {124, &Self::ProcessAccountExposure},
      {125, &Self::ProcessCindralExtrato},
      {126, &Self::ProcessPositionModeChange},
      {127, &Self::ProcessAccountConfig},
      {128, &Self::ProcessGenericPacketResult},
      {131, &Self::ProcessFinancialBalanceHistory},
      {134, &Self::ProcessBackOfficeAccountInfoHistory},
  };
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  const TBrokerID id{fields.Take<uint16_t>()};
  const auto subType = fields.Take<uint8_t>();
  for (const TAnswerKind& kind : kKinds) {
    if (fields.Failed() || kind.nSubType != subType) continue;
    TBroker& broker = m_dctBrokers[id];
    broker.nBrokerID = id;
    (this->*kind.Handler)(broker, fields);
  }
  ReportBadFrame(frame, fields);
}

void TBackOfficeProtocolDecoder::ProcessBackOfficeErrorMessageResult(TBroker& broker, TKrellFields& fields) {
  KrellBackOfficeMsgResultRec result{.nBrokerID = broker.nBrokerID};
  if (!fields.Read(result.nMessageID, result.ResultCode, result.strMessage)) return;
  LogRoteamento(RecordText(
      "TBackOfficeProtocolDecoder.ProcessBackOfficeErrorMessageResult : BrokerID=", broker.nBrokerID,
      " MessageID=", result.nMessageID, " ResultCode=", OrderEventStatusToString(result.ResultCode),
      " Message=", result.strMessage));
  Report<WM_KRELL_BACKOFFICE_MESSAGE_RESULT>(broker.nBrokerID, std::move(result));
}

// Servers of older brokers end somewhere in the middle.
void TBackOfficeProtocolDecoder::ProcessBrokerBackOfficeDesc(TBroker& broker, TKrellFields& fields) {
  BackOfficeDesc desc;
  if (!fields.Read(NameBytes{desc.strNome}, NameBytes{desc.strNomeCompleto}, desc.nAgenteID,
                   desc.bHasBackOffice, desc.bHasNotas)) {
    return;
  }
  fields.ReadIfThere(desc.bHasExtratoCC, desc.bHasBalance, desc.bHasProventos, desc.bHasRelCorretagem,
                     desc.bTestBroker);
  if (fields.RemainingSize() >= 2) fields.Read(NameBytes{desc.strLogoURL});
  fields.ReadIfThere(desc.bHasRendaFixa);
  if (!fields.Failed()) Report<WM_KRELL_BACKOFFICE_DESC>(broker.nBrokerID, std::move(desc));
}

// Accounts

void TBackOfficeProtocolDecoder::DecodeBackOfficeAccountDesc(TBroker& broker, TKrellFields& fields) {
  BackOfficeAccountDesc account;
  if (fields.Read(account.strAccountID, account.strCPF_CNPJ, account.bPessoaFisica,
                  LongBytes{account.strEmail}, account.nDDDTel, account.nTelefone, account.nDDDCel1,
                  account.nCelular1, account.nDDDCel2, account.nCelular2)) {
    HandOver(broker.nBrokerID, &IRoteamentoManager::SafeAddBackofficeAccountDescription, std::move(account));
  }
}

void TBackOfficeProtocolDecoder::ProcessBackOfficeAccountInfoHistory(TBroker& broker, TKrellFields& fields) {
  const TPackedEntries entries(fields);
  LogRoteamento(RecordText(
      "TBackOfficeProtocolDecoder.ProcessBackOfficeAccountInfoHistory packet :  nBrokerID=", broker.nBrokerID,
      " nCount=", entries.Count()));
  entries.ForEach([&](TKrellFields& entry) { DecodeBackOfficeAccountDesc(broker, entry); });
  if (entries.IsLast()) {
    LogRoteamento("TBackOfficeProtocolDecoder.ProcessBackOfficeAccountInfoHistory Last packet : nBrokerID=" +
                  IdToStr(broker.nBrokerID));
  }
}

void TBackOfficeProtocolDecoder::ProcessAccountExposure(TBroker& broker, TKrellFields& fields) {
  const auto version = fields.Take<int32_t>();
  TAccountExposure exposure{.nBrokerID = broker.nBrokerID};
  fields.Read(exposure.strAccountID, exposure.nLimit, exposure.nExposure, exposure.sUtilization,
              exposure.LevelType, exposure.strCurrency, exposure.nBolsa, exposure.dtQuerry);
  if (version >= 2) fields.Read(exposure.UtilizationType, exposure.nMaxOpeningLimit);
  if (fields.Failed()) return;
  HandOver(broker.nBrokerID, &IRoteamentoManager::SafeAddBackOfficeAccountExposure, std::move(exposure));
}

void TBackOfficeProtocolDecoder::ProcessPositionModeChange(TBroker& broker, TKrellFields& fields) {
  ReportPositionMode("TBackOfficeProtocolDecoder", broker.nBrokerID, fields);
}

void TBackOfficeProtocolDecoder::ProcessAccountConfig(TBroker& broker, TKrellFields& fields) {
  ReportAccountConfig("TBackOfficeProtocolDecoder", broker.nBrokerID, fields);
}

void TBackOfficeProtocolDecoder::ProcessGenericPacketResult(TBroker& broker, TKrellFields& fields) {
  constexpr uint16_t kLastTag = 7;
  TAccountBackOfficeTags tags{.nBrokerID = broker.nBrokerID};
  fields.Read(Unused{4}, tags.strAccountID, tags.gttType);
  const int32_t count = fields.ReadCount(3);
  if (tags.gttType == TBackOfficeTagType::gttFundingRate) tags.accFundingRate.emplace();
  for (int32_t i = 0; i < count && !fields.Failed(); ++i) {
    const auto tag = fields.Take<uint16_t>();
    const auto size = fields.Take<uint8_t>();
    TKrellFields value(fields.GetBytes(size));
    if (tag < 1 || tag > kLastTag) {
      TExceptionObject::SilentException(
          this, RecordText("TBackOfficeProtocolDecoder.ProcessGenericPacketResult: TagNotFound Tag=", tag,
                           " LastTag=", kLastTag));
      continue;
    }
    if (!tags.accFundingRate) continue;
    TAccountFundingRate& rate = *tags.accFundingRate;
    if (tag == 1) rate.AssetID.strTicker = value.GetCharacters(size);
    if (tag == 2) value.Read(rate.AssetID.nBolsa);
    if (tag == 3) value.Read(rate.dtLastUpdate);
    if (tag == 4) rate.strFeeAsset = value.GetCharacters(size);
    if (tag == 5) value.Read(rate.dLongRate);
    if (tag == 6) value.Read(rate.dShortRate);
    if (tag == 7) rate.strRatePeriod = value.GetCharacters(size);
  }
  if (fields.Failed()) return;
  const bool hasManager = g_Roteamento.load();
  const std::string kind = BackOfficeTagTypeToString(tags.gttType);
  HandOver(broker.nBrokerID, &IRoteamentoManager::SafeAddBackOfficeTags, std::move(tags));
  LogRoteamento(RecordText("TBackOfficeProtocolDecoder.ProcessGenericPacketResult ",
                           hasManager ? "SUCCESS" : "FAILD", " : BrokerID=", broker.nBrokerID,
                           hasManager ? "" : " RotementoDS=False", " Type=", kind, " nTags=", count));
}

void TBackOfficeProtocolDecoder::ProcessRLPConfirmation(TBroker& broker, TKrellFields& fields) {
  ConfirmationRec question{.nBrokerID = broker.nBrokerID};
  if (fields.Read(question.strAccount, question.strResultID, LongBytes{question.strMessage},
                  LongBytes{question.strAccept}, LongBytes{question.strReject})) {
    Report<WM_BACKOFFICE_RLP_CONFIRMATION>(broker.nBrokerID, std::move(question));
  }
}

// Lists that come in several frames

namespace {

void LogPosition(const KrellAccountPositionReturnRec& list, const KrellAccountPositionRec& p) {
  LogRotOptional(RecordText("TBackOfficeProtocolDecoder.ProcessPositionList : BrokerID=", list.nBrokerID,
                            " Conta=", list.strAccountID, " Ticker=", p.AssetID.ToString(), " Qtd=", p.nQtd,
                            " QtdDisp=", p.nQtdDisp, " QtdD1=", p.nQtdD1, " QtdD2=", p.nQtdD2,
                            " QtdD3=", p.nQtdD3, " QtdBlocked=", p.nQtdBlocked, " QtdPending=", p.nQtdPending,
                            " QtdAlloc=", p.nQtdAlloc, " QtdProvision=", p.nQtdProvision,
                            " Carteira=", p.nCodCarteira, " DescCarteira=", p.strDescCarteira));
}

}  // namespace

void TBackOfficeProtocolDecoder::ProcessPositionList(TBroker& broker, TKrellFields& fields) {
  constexpr int32_t kDates = 18;  // what follows the positions, and a little
  std::string account;
  bool isLast = false;
  if (!fields.Read(account, isLast)) return;
  auto& receiving = broker.dctAccounts[account].ReceivingPosition;
  KrellAccountPositionReturnRec& list = Collect(broker, account, receiving);
  while (fields.RemainingSize() >= kDates) {
    KrellAccountPositionRec position;
    TAssetIdentifier asset;
    if (!fields.Read(LongBytes{asset.strTicker}, asset.nBolsa, position.nQtd, position.nQtdDisp,
                     position.nQtdD1, position.nQtdD2, position.nQtdD3, position.nQtdBlocked,
                     position.nQtdPending, position.nQtdAlloc, position.nQtdProvision, position.nCodCarteira,
                     LongBytes{position.strDescCarteira})) {
      break;
    }
    position.AssetID = FromServerAsset(asset);
    LogStructured(TFmtBlock("TBackOfficeProtocolDecoder.ProcessPositionList: ") + position.ToFmtBlock(),
                  kDecoderTag);
    if (g_bLogRotOptional) LogPosition(list, position);
    list.lstPosition.push_back(std::move(position));
  }
  fields.Read(list.dtLastCheck, list.dtLastChange);
  if (auto whole = EndFrame(receiving, fields, isLast))
    HandOver(&IRoteamentoManager::SafeAddAccountPositionList, *std::move(whole));
}

void TBackOfficeProtocolDecoder::ProcessAccountLeverages(TBroker& broker, TKrellFields& fields) {
  constexpr int32_t kEntry = 8;
  std::string account;
  bool isLast = false;
  if (!fields.Read(Unused{4}, account, isLast)) return;
  auto& receiving = broker.dctAccounts[account].ReceivingLeverage;
  BackOfficeAccountLeverage& list = Collect(broker, account, receiving);
  while (fields.RemainingSize() >= kEntry) {
    TLeverageAsset asset;
    int32_t leverage = 0;
    if (!fields.Read(LongBytes{asset.AssetID.strTicker}, asset.AssetID.nBolsa, leverage,
                     asset.LeverageInfo.mtMargin)) {
      break;
    }
    asset.LeverageInfo.dLeverage = leverage;
    list.lstLeverage.push_back(std::move(asset));
  }
  if (auto whole = EndFrame(receiving, fields, isLast))
    HandOver(broker.nBrokerID, &IRoteamentoManager::SafeAddBackOfficeAccountLeverages, *std::move(whole));
}

// Whoever asked always gets an answer, if only that there is nothing.
void TBackOfficeProtocolDecoder::ProcessCindralExtrato(TBroker& broker, TKrellFields& fields) {
  constexpr int32_t kEntry = 4;
  KrellCindralExtrato entry{.nBrokerID = broker.nBrokerID};
  uint8_t resultCode = 0;
  std::string message;
  bool isLast = false;
  if (!fields.Read(Unused{4}, entry.strAccount, entry.nRequestID, resultCode, message, isLast)) return;
  if (!message.empty()) {
    LogError(
        RecordText("TBackOfficeProtocolDecoder.ProcessCindralExtrato : ERROR : Broker=", broker.nBrokerID,
                   " Conta=", entry.strAccount, " strMessage=", message, " bResultCode=", resultCode));
  }
  auto& receiving = broker.dctAccounts[entry.strAccount].ReceivingCindralExtrato;
  while (message.empty() && fields.RemainingSize() >= kEntry) {
    KrellCindralExtrato line = entry;
    const bool isDeposit = fields.Take<uint8_t>() == 0;
    line.TransferType =
        isDeposit ? KrellCindralTransferType::ttpDeposit : KrellCindralTransferType::ttpWithdraw;
    if (!fields.Read(line.nQtd, line.strID, line.strTicker, line.dtDate, line.Bolsa)) break;
    receiving.List.push_back(std::move(line));
  }
  auto list = EndFrame(receiving, fields, isLast);
  if (!list) return;
  if (list->empty()) {
    entry.bIsEmpty = true;
    list->push_back(entry);
  }
  LogRoteamento(RecordText("TBackOfficeProtocolDecoder.ProcessCindralExtrato : BrokerID=", broker.nBrokerID,
                           " MessageID=", entry.nRequestID, " Account=", entry.strAccount,
                           " Roteamento=", g_Roteamento.load() != nullptr));
  HandOver(broker.nBrokerID, &IRoteamentoManager::SafeAddBackOfficeCindralExtrato, *std::move(list));
}

}  // namespace kestro
