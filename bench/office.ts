/*
 * Compares reading and writing a large workbook with exceljs, then runs a mail merge of 20,000
 * records and watches what it does to the rest of the process. The workbook is built once by
 * exceljs, and both sides read the same bytes. The merge runs unawaited while a timer looks for
 * gaps in the event loop, and its memory is taken shortly before the end, when most of the work
 * has been done.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import ExcelJS from "exceljs";
import { officeToolCaller } from "#host/agent/test-support/office-tools.ts";
import { generateOfficeWorkbook, parseOfficeWorkbook } from "#host/office/documents/codec/index.ts";
import { waitUntil } from "../e2e/studio.ts";
import { benchHost } from "./host.ts";
import { compare, type Figure, longestWait } from "./measure.ts";

const mergedRecords = 20_000;

/** The codec on a large workbook, beside exceljs, and the largest mail merge. */
export async function benchmarkOffice(): Promise<Figure[]> {
  return [...(await compareWorkbooks()), ...(await measureMailMerge())];
}

async function compareWorkbooks(): Promise<Figure[]> {
  const theirs = new ExcelJS.Workbook();
  const sheet = theirs.addWorksheet("Data");
  // Each row has two texts, seven numbers and a formula, so 10,000 rows make 100,000 cells. Column
  // C holds the first number: in row 4 it is 6, and the stored result of the formula is 12, which
  // agrees with C4*2.
  for (let row = 1; row <= 10_000; row++) {
    const numbers = Array.from({ length: 7 }, (_, column) => row * 1.5 + column);
    sheet.addRow([
      `Item ${row}`,
      `Group ${row % 50}`,
      ...numbers,
      { formula: `C${row}*2`, result: row * 3 },
    ]);
  }
  // The array has a buffer that holds the workbook and nothing else, which matters below, where
  // exceljs is given the whole buffer.
  const bytes = new Uint8Array(await theirs.xlsx.writeBuffer());
  const ours = await parseOfficeWorkbook(bytes);
  const edited = ours.worksheets[0]?.rows[0]?.cells[0];
  if (edited) edited.value = "Edited";

  const read = await compare(
    "read a workbook of 100,000 cells, beside exceljs",
    () => parseOfficeWorkbook(bytes),
    () => new ExcelJS.Workbook().xlsx.load(bytes.buffer),
  );
  const write = await compare(
    "write it with one cell changed, beside exceljs",
    () => generateOfficeWorkbook(ours),
    () => theirs.xlsx.writeBuffer(),
  );
  return [read, write].map((figure) => ({ ...figure, aim: 1 }));
}

async function measureMailMerge(): Promise<Figure[]> {
  const rows = Array.from({ length: mergedRecords }, (_, index) => `Client ${index},${index}`);
  const app = (await benchHost()).addApp({
    "clients.csv": ["Client Name,INV-0001", ...rows].join("\n"),
  });
  const call = officeToolCaller(app);
  const merge = (input: object) =>
    call("create_office_documents_batch", {
      kind: "docx",
      template: "invoice_template",
      outputDir: "out",
      incomplete: true,
      ...input,
    });
  // Loads the codec and the templates.
  await merge({ records: [{}] });

  setFlagsFromString("--expose-gc");
  const collectGarbage = runInNewContext("gc") as () => void;
  const heapMegabytes = () => {
    collectGarbage();
    return process.memoryUsage().heapUsed / 2 ** 20;
  };
  // Taken after the small merge above, so that what it loaded doesn't count as growth.
  const before = heapMegabytes();
  const started = performance.now();
  const merging = merge({ dataFile: "clients.csv" });
  // The waits are measured first, since a forced collection would lengthen them.
  const nearEnd = join(app.folder, "out", `document-${mergedRecords * 0.9}.docx`);
  // Ends when document 18,000 of 20,000 exists or when the merge is over, whichever comes first.
  // The second case keeps a merge that fails early from being waited for until the time limit.
  const wait = await longestWait(() =>
    Promise.race([merging, waitUntil("the merge", () => existsSync(nearEnd), 900_000)]),
  );
  // The merge has ended without that file, so its own result becomes the error message.
  if (!existsSync(nearEnd)) throw new Error(await merging);
  const growth = heapMegabytes() - before;
  await merging;
  const time = performance.now() - started;
  // The first figure is spread over the records: 60 seconds in all would be 3 ms for each file.
  return [
    { what: "mail merge of 20,000 records, for each file", ours: time / mergedRecords, unit: "ms" },
    { what: "longest wait of others during it", ours: wait, unit: "ms", aim: 100 },
    { what: "memory that it holds near its end", ours: growth, unit: "MB", aim: 30 },
  ];
}
