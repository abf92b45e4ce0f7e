/*
 * Sends requests to a test host as a window does, and checks the answers against what is on disk.
 * Each test adds its own apps with their files, while the host is shared. Parsed trees are mostly
 * compared by their collected text, which leaves out styles and structure.
 */
import { execFileSync } from "node:child_process";
import { readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { officeContracts } from "#bridge/contracts/office.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { startTestHost } from "#testing/host.ts";
import { validationErrors } from "../test-support/office-files.ts";

const { getFileVersion, parseFile, writeDocxFile, writeXlsxFile } = officeContracts;
const host = startTestHost();

test("a tree is written into a new folder, staged, and can be read and written again", async () => {
  const app = host.addApp({});
  // The ending in capitals has to give the kind "xlsx" all the same, and neither of the two
  // folders exists yet.
  const file = { appId: app.id, relPath: "reports/2024/Sales.XLSX" };
  const workbook = {
    worksheets: [{ name: "Sales", rows: [{ cells: [{ value: "A" }, { value: 5 }] }] }],
  };
  await host.window.request(writeXlsxFile, { ...file, workbook });
  const parsed = await host.window.request(parseFile, file);
  // The tree goes back just as the parser gave it, so whatever parsing adds must be accepted by
  // the writer.
  await host.window.request(writeXlsxFile, { ...file, workbook: parsed?.data });

  const again = await host.window.request(parseFile, file);
  expect([again?.kind, collectOfficeText(again?.data)]).toEqual(["xlsx", ["A", "5"]]);
  const status = execFileSync("git", ["status", "--porcelain"], {
    cwd: app.folder,
    encoding: "utf8",
  });
  // An "A" followed by a blank means that the file is staged as new and that the folder holds
  // nothing beyond the staged state, so the second write was staged, too.
  expect(status).toBe("A  reports/2024/Sales.XLSX\n");
});

test.each(["docx", "xlsx", "pptx"] as const)("a new %s file opens", async (kind) => {
  // As the desktop of Windows makes one.
  const app = host.addApp({ [`blank.${kind}`]: "" });
  const path = `new.${kind}`;
  await host.window.request(fileManagerContracts.createFile, { appId: app.id, path });
  // The blank file has no bytes, yet it is to open like the created one.
  for (const relPath of [path, `blank.${kind}`])
    expect(await host.window.request(parseFile, { appId: app.id, relPath })).toMatchObject({
      kind,
    });
  // Only the created file is checked for validity: opening the blank one doesn't write to it.
  expect(await validationErrors(readFileSync(join(app.folder, path)), kind)).toEqual([]);
});

test("results that a file calls outdated are calculated again, and saved ones count", async () => {
  const workbook = new ExcelJS.Workbook();
  // This flag marks the stored results as outdated. They are all 0, so a zero among the texts
  // would show that a stored result was taken over.
  workbook.calcProperties.fullCalcOnLoad = true;
  // C1 is expected to get no result, and D1 builds on C1. Both therefore add nothing to the
  // expected texts, which leaves those of A1 and B1.
  const formulas = ["SUM(0.1,0.2)", "DATE(2026,3,1)", "COUPNUM(1,2,3)", "C1+1"];
  workbook.addWorksheet("A").addRow(formulas.map((formula) => ({ formula, result: 0 })));
  // The date is a number of days underneath. This format makes it read as 2026-03-01.
  workbook.getWorksheet("A")!.getCell("B1").numFmt = "yyyy-mm-dd";
  const app = host.addApp({});
  const file = { appId: app.id, relPath: "a.xlsx" };
  await workbook.xlsx.writeFile(join(app.folder, file.relPath));

  const parse = async () => (await host.window.request(parseFile, file))?.data;
  const expected = ["0.3", "2026-03-01"];
  const parsed = await parse();
  expect(collectOfficeText(parsed)).toEqual(expected);
  await host.window.request(writeXlsxFile, { ...file, workbook: parsed });
  const saved = await new ExcelJS.Workbook().xlsx.readFile(join(app.folder, file.relPath));
  // The file keeps the full sum of 0.1 and 0.2 as floating point gives it, though its text is 0.3.
  // For C1 no result may be saved, not even the former 0.
  expect(["A1", "B1", "C1"].map((at) => saved.getWorksheet("A")!.getCell(at).result)).toEqual([
    0.30000000000000004,
    new Date("2026-03-01"),
    undefined,
  ]);
  // Reading the saved file once more has to give the same texts.
  expect(collectOfficeText(await parse())).toEqual(expected);
});

test("a document linked from another project is read and saved there, with a new version", async () => {
  const [source, app] = [host.addApp({}), host.addApp({})];
  const write = (file: { appId: number; relPath: string }, text: string) => {
    const document = { sections: [{ children: [{ paragraph: { text } }] }] };
    return host.window.request(writeDocxFile, { ...file, document });
  };
  // The same file under two names: the second becomes a link in the other app's folder, pointing
  // at the first.
  const original = { appId: source.id, relPath: "plan.docx" };
  const link = { appId: app.id, relPath: "linked.docx" };
  await write(original, "old");
  symlinkSync(join(source.folder, "plan.docx"), join(app.folder, "linked.docx"));
  // Taken through the link, before the write that also goes through it.
  const before = await host.window.request(getFileVersion, link);
  await write(link, "new");

  for (const file of [original, link])
    expect(collectOfficeText((await host.window.request(parseFile, file))?.data)).toEqual(["new"]);
  // Null would mean that no file was found, so the new version must differ from that as well as
  // from the earlier one.
  expect([before, null]).not.toContain(await host.window.request(getFileVersion, link));
});

test("what is no office file of an app gives null, and a damaged or outside one fails", async () => {
  const { id } = host.addApp({ "data.csv": "a,b", "broken.docx": "text" });
  const parse = (relPath: string, appId = id) => host.window.request(parseFile, { appId, relPath });
  // Three reasons for null, in this order: an ending that is no office kind, a file that doesn't
  // exist, and an app that doesn't exist. The last holds although the file name is one that the
  // first app has.
  expect(
    await Promise.all([parse("data.csv"), parse("no/such.docx"), parse("broken.docx", 999)]),
  ).toEqual([null, null, null]);
  // The ending promises a document but the content is plain text, so this fails only in the
  // parser, whose message has to come back from its thread.
  await expect(parse("broken.docx")).rejects.toThrow("Not a readable DOCX file");
  // A path that leaves the project is an error instead of null, whether or not a file is there.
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
  // The content was never a real document, which doesn't matter here: the three letters only show
  // that the failed write didn't touch the file.
  expect(readFileSync(join(app.folder, "letter.docx"), "utf8")).toBe("old");
});
