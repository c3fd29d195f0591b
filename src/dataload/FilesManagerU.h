#pragma once

namespace kestro {

// The connector thread's receiver of the reference-data files that the Info server sends (see
// g_FilesManagerHandle): it stores them, has them taken up, and passes them on to the calculation thread, as
// soon as there is one.
void CreateFilesManager();
void DestroyFilesManager();
void LoadHolidays();  // from the file that the last run stored

}  // namespace kestro
