/*
 * Opens a file of an app with the system's default application. The path is joined to the app's
 * folder, its extension is checked against a fixed list, and only then does the shell get it.
 */
import { extname } from "node:path";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { externalError, validationError } from "#bridge/shared/errors.ts";
import { folderOfApp } from "../app-records.ts";
import { safeJoin } from "#host/base/safe-paths.ts";
import type { AppServices } from "../services.ts";

/** Documents and media. Nothing that the system would run. */
const openableExtensions: ReadonlySet<string> = new Set(
  `.doc .docx .odt .pdf .txt .md .rtf .pages .wpd .wps .xls .xlsx .ods .csv .tsv .numbers .ppt .pptx
   .odp .key .png .jpg .jpeg .gif .webp .svg .bmp .ico .avif .tif .tiff .heic .mp4 .webm .mov .m4v .mkv
   .avi .ogv .mp3 .wav .ogg .m4a .aac .flac .opus .wma .zip .tar .gz .tgz .7z .rar .ttf .otf .woff
   .woff2 .eot`.split(/\s+/),
);

export function registerOpenAppFileExternally({ shell }: AppServices): void {
  registerContractHandler(appContracts.openFileExternally, async (_event, { appId, filePath }) => {
    const path = safeJoin(folderOfApp(appId), filePath);
    // Lower case makes Photo.PNG pass as .png. A name without an extension gives an empty string,
    // which the list doesn't hold.
    if (!openableExtensions.has(extname(path).toLowerCase()))
      throw validationError("This file type can't be opened externally");
    // Failure arrives as text, not as an exception; an empty text means success.
    const failure = await shell().openPath(path);
    if (failure) throw externalError(`Failed to open file: ${failure}`);
  });
}
