/*
 * Writes the content into a temporary folder, has soffice convert it to xlsx there, and parses
 * what came out. Input, output and the profile of LibreOffice all lie in that folder, which is
 * removed whether or not the conversion worked.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseOfficeWorkbook } from "#host/office/documents/codec/index.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";

/** Lets LibreOffice, which must be installed, open a file and save it as a workbook. */
export async function openInLibreOffice(
  name: string,
  content: Uint8Array | string,
  options: string[] = [],
): Promise<WorkbookTree> {
  const folder = mkdtempSync(join(tmpdir(), "formulas-"));
  try {
    writeFileSync(join(folder, name), content);
    // With a profile of its own, it runs beside a LibreOffice that is already open and does not
    // take over the user's settings.
    const profile = `-env:UserInstallation=file://${folder}/profile`;
    const conversion = ["--headless", "--convert-to", "xlsx:Calc MS Excel 2007 XML"];
    const run = { cwd: folder, stdio: "ignore" } as const;
    // A folder apart for the output, because in.xlsx keeps its name when converted. Both paths are
    // relative to cwd.
    const files = ["--outdir", "out", name];
    // The error is set when the program could not be started, not when it ends with a failure. A
    // conversion that gave no file shows itself below, where reading it throws.
    if (spawnSync("soffice", [profile, ...options, ...conversion, ...files], run).error)
      throw new Error("LibreOffice is missing: its program soffice was not found");
    return await parseOfficeWorkbook(
      readFileSync(join(folder, "out", name.replace(/\.\w+$/, ".xlsx"))),
    );
  } finally {
    rmSync(folder, { recursive: true });
  }
}
