/*
 * Registers the handlers through which a window parses, versions and writes office files.
 */
import { registerGetOfficeFileVersion } from "./get-file-version.ts";
import { registerParseOfficeFile } from "./parse-file.ts";
import { registerWriteOfficeFiles } from "./write-file.ts";

export function registerOfficeFileHandlers(): void {
  registerParseOfficeFile();
  registerGetOfficeFileVersion();
  registerWriteOfficeFiles();
}
