// Brokerage notes, statements, balances and treasury titles, as the back office sends them.
#include <algorithm>
#include <utility>

#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/client/KrellFrameU.h"
#include "routing/services/BackOfficeProtocolDecoderU.h"
#include "routing/services/PackedEntriesU.h"

namespace kestro {

using krell::Ansi;
using krell::LongBytes;

namespace {

constexpr int32_t kMessageID = 8;

// Amounts travel as numbers with a fraction.
template <class... Amounts>
void ReadMoney(TKrellFields& fields, Amounts&... amounts) {
  ((amounts = Currency::FromDouble(fields.GetDoubleFromBuffer())), ...);
}
template <class... Texts>
void ReadTexts(TKrellFields& fields, Texts&... texts) {
  fields.Read(LongBytes{texts}...);
}

void ReadDates(TKrellFields& fields, std::vector<TDateTime>& dates) {
  for (auto left = fields.Take<uint16_t>(); left > 0 && !fields.Failed(); --left)
    dates.push_back(fields.GetDateTimeFromBuffer());
}

template <class Line, class ReadLine>
void ReadLines(TKrellFields& fields, std::vector<Line>& lines, ReadLine&& read) {
  for (auto left = fields.Take<uint16_t>(); left > 0 && !fields.Failed(); --left) read(lines.emplace_back());
}

void ReadNota(TKrellFields& fields, KrellBMFNotaRec& n) {
  fields.Read(n.nNotaNumber, n.dtDate);
  ReadTexts(fields, n.strCorretoraNome, n.strCorretoraEndereco, n.strCorretoraEnderecoComp,
            n.strCorretoraTelefone, n.strCorretoraInternet, n.strCorretoraCNPJ, n.strCorretoraOuvidoria,
            n.strCorretoraEmail, n.strCorretoraEmailOuvidoria, n.strCorretoraNum, n.strCorretoraLogoURL,
            n.strNomeCliente, n.strEndereco, n.strCEP, n.strCidade, n.strCPF, n.strCodCliente);
  ReadLines(fields, n.lstLines, [&](KrellBMFNotaLineRec& line) {
    fields.Read(line.chCV, LongBytes{line.strMercadoria}, line.dtVencimento, line.nQtd);
    ReadMoney(fields, line.curPrecoAjuste);
    ReadTexts(fields, line.strTipoNegocio);
    ReadMoney(fields, line.curValorOperacao, line.curTaxaOperacional);
  });
  ReadMoney(fields, n.curVendaDisponivel, n.curCompraDisponivel, n.curVendaOpcoes, n.curCompraOpcoes,
            n.curValorNegocios, n.curIRRF, n.curIRRFDayTrade, n.curTaxaOperacional, n.curTaxaRegistroBMF,
            n.curTaxaBMFEmol, n.curOutrosCustos, n.curISS, n.curAjustePosicao, n.curAjusteDayTrade,
            n.curTotalDespesas, n.curOutros, n.curIRRFCorretagem, n.curTotalContaInvestimento,
            n.curTotalContaNormal, n.curTotalLiquido, n.curTotalLiquidoNota);
}

void ReadNota(TKrellFields& fields, KrellBovespaNotaRec& n) {
  fields.Read(n.nNotaNumber, n.dtDate);
  ReadTexts(fields, n.strCorretoraNome, n.strCorretoraEndereco, n.strCorretoraEnderecoComp,
            n.strCorretoraTelefone, n.strCorretoraInternet, n.strCorretoraCNPJ, n.strCorretoraOuvidoria,
            n.strCorretoraCartaPatente, n.strCorretoraEmail, n.strCorretoraEmailOuvidoria, n.strCorretoraNum,
            n.strCorretoraLogoURL, n.strNomeCliente, n.strEndereco, n.strEnderecoComp, n.strTelefone,
            n.strCPF, n.strCodCliente, n.strAssessor);
  fields.Read(n.bContaInvestimento, n.bPessoaVinculada);
  ReadLines(fields, n.lstLines, [&](KrellBovespaNotaLineRec& line) {
    fields.Read(line.chQ, LongBytes{line.strNegociacao}, line.chCV);
    ReadTexts(fields, line.strTipoMercado, line.strPrazo, line.strTitulo, line.strObs);
    fields.Read(line.nQtd);
    ReadMoney(fields, line.curPreco, line.curValorOp);
  });
  ReadMoney(fields, n.curVendaVista, n.curCompraVista, n.curOpcoesCompras, n.curOpcoesVendas,
            n.curComprasFuturo, n.curVendasFuturo, n.curAjusteDia, n.curAjustePosicao, n.curAjusteDayTrade,
            n.curValorOperacoes, n.curCBLCValorLiqOperacoes, n.curCBLCTaxaLiq, n.curCBLCTaxaRegistro,
            n.curCBLCTotal, n.curSOMATaxaOpcoesFuturo, n.curSOMATaxaANA, n.curSOMAEmolumentos, n.curSOMATotal,
            n.curCorretagem, n.curISS, n.curTotalCorretagem, n.curLiquido, n.curIRRFDayTradeBase,
            n.curIRRFDayTradeProjecao);
  fields.Read(n.dtLiquidacao);
}

}  // namespace

// Brokerage notes

void TBackOfficeProtocolDecoder::ProcessNotasList(TBroker& broker, TKrellFields& fields) {
  std::string account;
  bool isLast = false;
  if (!fields.Read(account, isLast)) return;
  auto& receiving = broker.dctAccounts[account].ReceivingNotasList;
  KrellNotasListReturnRec& list = Collect(broker, account, receiving);
  ReadDates(fields, list.arBMFDates);
  ReadDates(fields, list.arBovespaDates);
  fields.Read(list.nMessageID);
  if (auto whole = EndFrame(receiving, fields, isLast))
    Report<WM_KRELL_BACKOFFICE_NOTAS_LIST_RETURN>(broker.nBrokerID, *std::move(whole));
}

// A note may come in pieces, each with some of its lines. The notes of both markets go out together.
template <class Nota>
void TBackOfficeProtocolDecoder::ProcessNotas(TBroker& broker, TKrellFields& fields,
                                              std::optional<std::vector<Nota>> KrellNotasReturnRec::*list) {
  std::string account;
  bool isLast = false;
  if (!fields.Read(account, isLast)) return;
  auto& receiving = broker.dctAccounts[account].ReceivingNotas;
  KrellNotasReturnRec& notas = Collect(broker, account, receiving);
  if (!(notas.*list)) (notas.*list).emplace();
  std::vector<Nota>& all = *(notas.*list);
  while (fields.RemainingSize() > kMessageID + 1) {
    Nota nota;
    ReadNota(fields, nota);
    if (fields.Failed()) break;
    const auto same = std::ranges::find(all, nota.nNotaNumber, &Nota::nNotaNumber);
    if (same == all.end()) {
      all.push_back(std::move(nota));
    } else {
      std::ranges::move(nota.lstLines, std::back_inserter(same->lstLines));
    }
  }
  fields.Read(notas.nMessageID);
  if (auto whole = EndFrame(receiving, fields, isLast))
    Report<WM_KRELL_BACKOFFICE_NOTAS_RETURN>(broker.nBrokerID, *std::move(whole));
}

void TBackOfficeProtocolDecoder::ProcessBMFNotas(TBroker& broker, TKrellFields& fields) {
  ProcessNotas(broker, fields, &KrellNotasReturnRec::lstBMFNotas);
}
void TBackOfficeProtocolDecoder::ProcessBovespaNotas(TBroker& broker, TKrellFields& fields) {
  ProcessNotas(broker, fields, &KrellNotasReturnRec::lstBovespaNotas);
}

// Statements

void TBackOfficeProtocolDecoder::ProcessBackOfficeExtratoCCResult(TBroker& broker, TKrellFields& fields) {
  std::string account;
  bool isLast = false;
  if (!fields.Read(account, isLast)) return;
  auto& receiving = broker.dctAccounts[account].ReceivingExtratoCC;
  KrellExtratoCCReturnRec& extrato = Collect(broker, account, receiving);
  fields.Read(extrato.dtDateStart, extrato.dtDateEnd);
  ReadTexts(fields, extrato.strCorretoraLogoURL, extrato.strNomeCliente, extrato.strEndereco,
            extrato.strEnderecoComp, extrato.strAssessor);
  ReadMoney(fields, extrato.curInicial, extrato.curInicialDisponivel);
  while (fields.RemainingSize() > kMessageID + 1) {
    KrellExtratoCCLineRec line;
    fields.Read(line.dtMov, line.dtLiq, LongBytes{line.strHistorico});
    ReadMoney(fields, line.curValue);
    if (fields.Failed()) break;
    extrato.lstItems.push_back(std::move(line));
  }
  fields.Read(extrato.nMessageID);
  auto whole = EndFrame(receiving, fields, isLast);
  if (!whole) return;
  LogRoteamento(RecordText(
      "TBackOfficeProtocolDecoder.ProcessBackOfficeExtratoCCResult :  BrokerID=", broker.nBrokerID,
      " Conta=", account, " Data=", DateTimeToStr(whole->dtDateStart), " MessageID=", whole->nMessageID));
  Report<WM_KRELL_BACKOFFICE_EXTRATO_CC_RETURN>(broker.nBrokerID, *std::move(whole));
}

void TBackOfficeProtocolDecoder::ProcessFinancialBalance(TBroker& broker, TKrellFields& fields) {
  constexpr int32_t kEnd = 24;  // two dates and the message id
  KrellBalanceReturnRec b;
  fields.Read(b.strClientCode, b.curTotal, b.curAvailable, b.curProj_D1, b.curProj_D2, b.curProj_D3);
  if (fields.RemainingSize() > kEnd + 1) {
    ReadTexts(fields, b.strCorretoraNome, b.strCorretoraEndereco, b.strCorretoraEnderecoComp,
              b.strCorretoraTelefone, b.strCorretoraInternet, b.strCorretoraCNPJ, b.strCorretoraOuvidoria,
              b.strCorretoraEmail, b.strCorretoraEmailOuvidoria, b.strCorretoraNum, b.strCorretoraLogoURL,
              b.strNomeCliente, b.strEndereco, b.strEnderecoComp, b.strTelefone, b.strCPF, b.strCodCliente,
              b.strAssessor);
  }
  if (!fields.Read(b.dtLastCheck, b.dtLastChange, b.nMessageID)) return;
  HandOver(&IRoteamentoManager::SafeAddFinancialBalanceResult, {broker.nBrokerID, std::move(b)});
}

void TBackOfficeProtocolDecoder::ProcessFinancialBalanceHistory(TBroker& broker, TKrellFields& fields) {
  const TPackedEntries entries(fields);
  LogRoteamento(RecordText("TKrellClientProcessor.ProcessFinancialBalanceHistory packet :  nBrokerID=",
                           broker.nBrokerID, " nCount=", entries.Count()));
  entries.ForEach([&](TKrellFields& entry) {
    KrellBalanceReturnRec b;
    if (entry.Read(Ansi{b.strClientCode}, b.curTotal, b.curAvailable, b.curProj_D1, b.curProj_D2,
                   b.curProj_D3, b.dtLastCheck, b.dtLastChange, b.nMessageID, b.curRendaFixaTotalBruto,
                   b.curRendaFixaTotalLiquido, b.curRendaFixaDiariaBruto, b.curRendaFixaDiariaLiquido)) {
      HandOver(&IRoteamentoManager::SafeAddFinancialBalanceResult, {broker.nBrokerID, std::move(b)});
    }
  });
  if (entries.IsLast()) {
    LogRoteamento("TKrellClientProcessor.ProcessFinancialBalanceHistory Last packet : nBrokerID=" +
                  IdToStr(broker.nBrokerID));
  }
}

void TBackOfficeProtocolDecoder::ProcessProventos(TBroker& broker, TKrellFields& fields) {
  std::string account;
  bool isLast = false;
  if (!fields.Read(account, isLast)) return;
  auto& receiving = broker.dctAccounts[account].ReceivingProventos;
  KrellProventosReturnRec& proventos = Collect(broker, account, receiving);
  if (isLast) fields.Read(proventos.strBrokerURL);
  if (fields.RemainingSize() > kMessageID + 1) {
    KrellProventosLineRecord line;
    fields.Read(line.strTicker, line.nQtd);
    ReadMoney(fields, line.curValueProv, line.curValueIR, line.curValueLiqPrev);
    fields.Read(line.dtDataLiq, line.strDescription);
    proventos.lstProventos.push_back(std::move(line));
  }
  fields.Read(proventos.nMessageID);
  if (auto whole = EndFrame(receiving, fields, isLast))
    Report<WM_KRELL_BACKOFFICE_PROVENTOS_RETURN>(broker.nBrokerID, *std::move(whole));
}

// Of a broker, not of an account.
void TBackOfficeProtocolDecoder::ProcessCorretagem(TBroker& broker, TKrellFields& fields) {
  constexpr int32_t kLine = 20;
  auto& receiving = broker.ReceivingCorretagem;
  if (!receiving) receiving = KrellCorretagemReturnRec{.nBrokerID = broker.nBrokerID};
  fields.Read(receiving->strBrokerURL);
  while (fields.RemainingSize() >= kLine) {
    KrellCorretagemLineRecord line;
    fields.Read(line.strAccount, line.strName);
    ReadMoney(fields, line.curValueOp, line.curValueBrokerage);
    if (fields.Failed()) break;
    receiving->lstCorretagem.push_back(std::move(line));
  }
  const bool isLast = fields.Take<bool>();
  if (!fields.Read(receiving->nMessageID)) return receiving.reset();
  if (!isLast) return;
  Report<WM_KRELL_BACKOFFICE_CORRETAGEM_RETURN>(broker.nBrokerID, std::move(*receiving));
  receiving.reset();
}

// Treasury bonds that an account holds

void TBackOfficeProtocolDecoder::ProcessUserTitles(TBroker& broker, TKrellFields& fields) {
  constexpr int32_t kTitle = 58;
  std::string account;
  bool isLast = false;
  if (!fields.Read(account, isLast)) return;
  auto& receiving = broker.dctAccounts[account].ReceivingTitles;
  while (fields.RemainingSize() >= kTitle) {
    TesouroUserTitleRec title;
    fields.Read(title.nCode, LongBytes{title.strName}, title.nSELIC, title.dtEmission, title.dtExpiration,
                title.sQntCredit, title.sQntDebt, title.sQntBlocked);
    ReadMoney(fields, title.curValue);
    if (fields.Failed()) break;
    receiving.List.push_back(std::move(title));
  }
  if (auto whole = EndFrame(receiving, fields, isLast))
    HandOver(&IRoteamentoManager::SafeAddTesouroUserTitles, {broker.nBrokerID, account, *std::move(whole)});
}

}  // namespace kestro
