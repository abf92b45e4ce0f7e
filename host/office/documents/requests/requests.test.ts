import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { officeContracts } from "#bridge/contracts/office.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { startTestHost } from "#testing/host.ts";

const { parseFile, writeDocxFile, writeXlsxFile } = officeContracts;
const host = startTestHost();

test("a tree is written into a new folder, staged, and can be read and written again", async () => {
  const app = host.addApp({});
  const file = { appId: app.id, relPath: "reports/2024/Sales.XLSX" };
  const workbook = {
    worksheets: [{ name: "Sales", rows: [{ cells: [{ value: "A" }, { value: 5 }] }] }],
  };
  await host.window.request(writeXlsxFile, { ...file, workbook });
  const parsed = await host.window.request(parseFile, file);
  await host.window.request(writeXlsxFile, { ...file, workbook: parsed?.data });

  const again = await host.window.request(parseFile, file);
  expect([again?.kind, collectOfficeText(again?.data)]).toEqual(["xlsx", ["A", "5"]]);
  const status = execFileSync("git", ["status", "--porcelain"], {
    cwd: app.folder,
    encoding: "utf8",
  });
  expect(status).toBe("A  reports/2024/Sales.XLSX\n");
});

test("what is no office file of an app gives null, and a damaged or outside one fails", async () => {
  const { id } = host.addApp({ "data.csv": "a,b", "broken.docx": "text" });
  const parse = (relPath: string, appId = id) => host.window.request(parseFile, { appId, relPath });
  expect(
    await Promise.all([parse("data.csv"), parse("no/such.docx"), parse("broken.docx", 999)]),
  ).toEqual([null, null, null]);
  await expect(parse("broken.docx")).rejects.toThrow("Not a readable DOCX file");
  await expect(parse("../other.docx")).rejects.toThrow("Unsafe path");
});

test("a tree that cannot be written leaves the file as it was", async () => {
  const app = host.addApp({ "letter.docx": "old" });
  const write = host.window.request(writeDocxFile, {
    appId: app.id,
    relPath: "letter.docx",
    document: {},
  });
  await expect(write).rejects.toThrow("Cannot write the document: It has no list of sections");
  expect(readFileSync(join(app.folder, "letter.docx"), "utf8")).toBe("old");
});
