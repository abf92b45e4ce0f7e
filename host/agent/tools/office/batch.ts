/*
 * Fills one office template once for each record and writes a file for each result. The records
 * come inline or from a JSON or CSV file. Their number, the template, the fit between values and
 * fields, and names that are already taken are checked in this order, and all of it before the
 * first file is written. `runMailMerge` then calls back into `writeFile`, and its report becomes
 * the text for the model, with cards for the first files and a count for the rest.
 */
import { extname, join, posix } from "node:path";
import { z } from "zod";
import { errorMessage } from "#bridge/shared/errors.ts";
import { writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { findEntrySync, isWithin } from "#host/base/safe-paths.ts";
import { createBatchFileNamer } from "#host/office/documents/batch/file-names.ts";
import type { MailMerge, MailMergeReport } from "#host/office/documents/batch/mail-merge.ts";
import {
  type OfficeBatchRecord,
  parseOfficeBatchCsv,
  parseOfficeBatchRecords,
  toBatchRecord,
} from "#host/office/documents/batch/records.ts";
import { officeKinds } from "#host/office/documents/codec/index.ts";
import { toPlaceholderValues } from "#host/office/documents/templates/placeholders.ts";
import { defineTool, type ToolCall, ToolFailure } from "../../tool-set/tool.ts";
import { announceChange } from "../files/change-files.ts";
import { anyRecord, colorFields, optionalText, recordList } from "./fields.ts";
import { announceOfficeFile, readTableText, writeOfficeFile } from "./office-files.ts";
import { officeTool, openTemplate } from "./write-tools.ts";

/**
 * Exactly 20,000 pass. One more refuses the whole call; nothing is cut off.
 */
const maxOfficeBatchRecords = 20_000;

/**
 * Keys are in lower case and with the dot, as `readRecords` looks them up: "People.CSV" finds
 * ".csv".
 */
const dataFileParsers = new Map([
  [".json", parseOfficeBatchRecords],
  [".csv", parseOfficeBatchCsv],
]);

const batchInput = z.object({
  kind: z.string().describe('Document kind: "docx", "pptx", or "xlsx".'),
  template: optionalText.describe(
    "Template name, or the path of the user's own file: its [Name], {{Name}} and «Name» are filled, and all else stays.",
  ),
  outputDir: z.string(),
  records: recordList.describe(
    'Inline records, e.g. [{ "filename": "acme", "values": { "[Client Name]": "Acme Corp" } }]. "filename" is optional and auto-numbered when omitted.',
  ),
  dataFile: optionalText.describe(
    'Project-relative path to a .json (array of record objects) or .csv (header row + data rows) file to use instead of "records" — the right choice for hundreds to thousands of records.',
  ),
  filenameField: optionalText.describe(
    'Column/key in each CSV or JSON record to use as that file\'s name (extension is added automatically). Ignored for inline "records" that already set "filename".',
  ),
  filenamePrefix: optionalText.describe(
    'Prefix for auto-numbered filenames when no filename is available. Defaults to "document".',
  ),
  values: anyRecord.optional(),
  incomplete: z
    .boolean()
    .describe("Write the files although some fields have no value, or some values no field.")
    .optional(),
  replace: z.boolean().describe("Write over files that have these names already.").optional(),
  ...colorFields,
});

export const createOfficeDocumentsBatchTool = defineTool({
  name: "create_office_documents_batch",
  ...officeTool,
  effect: "edits",
  summary: "Mail-merge many docx/pptx/xlsx files from one template and a list of records.",
  description:
    'Batch generate office files (mail-merge) from one template. Use inline "records" or point "dataFile" to .json/.csv for thousands of rows.',
  input: batchInput,
  scopedPaths: ({ dataFile, outputDir }) => (dataFile ? [dataFile, outputDir] : [outputDir]),
  failure: () => "Error generating files",
  run: (input, call) =>
    // The data file may be written by an earlier call of the same step, so it is read in turn too.
    announceChange(call, async () => {
      const kind = officeKinds.find((each) => each === input.kind);
      if (!kind) throw new ToolFailure('Invalid "kind": must be "docx", "pptx", or "xlsx".');
      const records = await call.inFolder((folder) => readRecords(folder, input));
      // A string is a message and not data. It has a `length` too, so it must be sorted out before
      // the checks below.
      if (typeof records === "string") throw new ToolFailure(records);
      if (records.length === 0) throw new ToolFailure("No records to generate.");
      if (records.length > maxOfficeBatchRecords)
        throw new ToolFailure(
          `Too many records: ${records.length} (max ${maxOfficeBatchRecords} per call). Split into multiple calls.`,
        );

      // Loaded only here, so calls refused above do without it.
      const { describeMisfits, runMailMerge } =
        await import("#host/office/documents/batch/mail-merge.ts");
      const template = await call.inFolder((folder) => openTemplate(folder, kind, input));
      if (!template) throw new ToolFailure(`Unknown template: ${input.template}`);
      // The spread comes first, so that the fields after it win: `input.template` is only a name
      // or path, and `input.records` is undefined when the records came from a data file.
      const merge: MailMerge = {
        ...input,
        kind,
        template,
        records,
        sharedValues: toPlaceholderValues(input.values),
        writeFile: async (name, bytes) => {
          const file = posix.join(input.outputDir, name);
          // Each file is a write of its own, so those written before an abort or error are not
          // held back by later ones. `writeOfficeFile` still refuses to replace a file that is the
          // user's own, even with `replace`. New files are flushed for up to 99 records, and no
          // longer from 100 on.
          const { result } = await writeForTurn(call, "agent-change", [file], (folder) =>
            // Thousands would wait long for the disk, and can be made again.
            writeOfficeFile(folder, file, bytes, { flushNew: records.length < 100 }),
          );
          // The path as it was located in the app, which may differ from the one joined above.
          return result.path;
        },
        abortSignal: call.abortSignal,
      };
      // With `incomplete` the check is skipped altogether, so neither fields without a value nor
      // values without a field stop the call.
      const misfits = input.incomplete ? "" : describeMisfits(merge, input);
      if (misfits)
        throw new ToolFailure(
          `Nothing was written yet.\n${misfits}\nCorrect that, or ask the user and pass "incomplete": true.`,
        );
      // Looked up for all names before the merge begins, so a clash refuses the batch as a whole
      // and does not leave it half written.
      const taken = input.replace
        ? []
        : await call.inFolder((folder) => listTaken(folder, merge, input));
      if (taken.length > 0)
        throw new ToolFailure(
          `Nothing was written yet: ${taken.length} of the files would take the place of others, such as ${taken[0]}. Pass another outputDir. Only if the user wants those written anew, pass "replace": true.`,
        );
      // Times the merge alone, without the reading and checking before it.
      const started = performance.now();
      const report = await runMailMerge(merge);
      const seconds = ((performance.now() - started) / 1000).toFixed(1);
      // Ends in exactly one slash: "letters//" becomes "letters/", and "/" alone becomes "./".
      const folder = `${input.outputDir.replace(/\/+$/, "") || "."}/`;
      const summary = `Generated ${report.written}/${records.length} ${kind} files in ${folder} (${seconds}s).`;
      // `paths` holds only the first files. If more were written, the list is incomplete, and
      // `needsFullSync` says so.
      return {
        paths: report.firstPaths,
        needsFullSync: report.written > report.firstPaths.length,
        result: [summary, ...reportLines(report, folder, call)].join("\n"),
      };
    }),
});

/** The receipts of this month may have the names of last month's. */
async function listTaken(
  folder: string,
  { kind, records, filenamePrefix }: MailMerge,
  { outputDir }: { outputDir: string },
): Promise<string[]> {
  // These names are worked out ahead of the merge and have to equal those that it later passes to
  // `writeFile`. If kind, number of records or prefix differed, files in the way would go
  // unnoticed.
  const nameOf = createBatchFileNamer(kind, records.length, filenamePrefix);
  const taken: string[] = [];
  for (const [index, { filename }] of records.entries()) {
    // The lookup below is synchronous and may run 20,000 times, so other work gets its turn in
    // between.
    await pauseWhenBusy();
    const name = nameOf(filename, index + 1);
    const path = join(folder, outputDir, name);
    // A folder of that name does not count as taken, and a path that leads out of the app is not
    // looked up at all.
    if (isWithin(folder, path) && findEntrySync(path)?.isFile()) taken.push(name);
  }
  return taken;
}

/** Returns a text for the model when there are none to be had. */
async function readRecords(
  appPath: string,
  { dataFile, filenameField, records = [] }: z.infer<typeof batchInput>,
): Promise<OfficeBatchRecord[] | string> {
  // A data file wins when both are given. No inline records end in this text, so "No records to
  // generate." is left for a data file without rows.
  if (!dataFile) {
    if (records.length > 0) return records.map((record) => toBatchRecord(record, filenameField));
    return 'Provide either "records" (inline) or "dataFile" (a .json/.csv path in the project).';
  }
  try {
    const text = await readTableText(appPath, dataFile, "Data file");
    const parse = dataFileParsers.get(extname(dataFile).toLowerCase());
    // Undefined if the file is no text or its extension has no parser; both end in the message. An
    // empty array is not nullish and passes through as records.
    return (
      (text === null ? undefined : parse?.(text, filenameField)) ??
      `Unsupported data file type: ${dataFile} (use .json or .csv).`
    );
  } catch (error) {
    // These already carry a full text for the model, such as that of a file that is not found.
    // Other errors get the prefix below.
    if (error instanceof ToolFailure) throw error;
    return `Error reading data file: ${errorMessage(error)}`;
  }
}

/**
 * Building the lines has an effect as well: `announceOfficeFile` writes a card into the chat for
 * each of the first paths.
 */
function reportLines(
  { written, failed, firstPaths, firstFailures, leftovers }: MailMergeReport,
  folder: string,
  call: ToolCall,
) {
  // If 250 were written and 10 paths are listed, 240 remain for the closing line.
  const unnamed = written - firstPaths.length;
  return [
    ...(failed > 0 ? [`${failed} failed:`] : []),
    ...firstFailures.map((failure) => `- ${failure}`),
    ...(failed > firstFailures.length ? ["- ..."] : []),
    ...firstPaths.map((path) => announceOfficeFile(call, path)),
    ...(unnamed > 0 ? [`...and ${unnamed} more in ${folder}.`] : []),
    ...(leftovers && written > 0 ? [`In the first file:\n${leftovers}`] : []),
  ];
}
