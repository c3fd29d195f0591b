#pragma once

// What the start-up and the end of the library do for the installation itself: its settings, temporary files
// and the traces of an update or a crash.
namespace kestro {

// Numbers and dates as the user's language writes them.
void ApplyFormatSettings();

void ClearDatabaseTempFiles();
void ClearTempFolder();
void ClearCorruptTickers();  // whose series failed in the last run: they are loaded anew

// Reports how the last update went, and a previous run that did not come to its end.
void VerifyInstall();
void ConfirmCleanEnd();  // by which the next start knows that this run did

void CountLogin();
void SendMonitorInformation();
void WriteUninstallKey();  // the entry by which the system lists the product

// Saved layouts begin with a two-digit number. These number them anew, 00, 01, 02 ..., and tell apart those
// that differ in nothing else.
void OrganizeLayouts();
void OrganizeMarketView();

// Once in an installation's life.
void DeleteAlarmsReferences();

}  // namespace kestro
