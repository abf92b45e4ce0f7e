import { setImmediate } from "node:timers/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { OfficeKind } from "../codec/index.ts";
import type { FillableTemplate } from "../templates/instantiate.ts";
import {
  matchValues,
  nameOfPlaceholder,
  openPlaceholders,
  type PlaceholderValues,
} from "../templates/placeholders.ts";
import { createBatchFileNamer } from "./file-names.ts";
import type { OfficeBatchRecord } from "./records.ts";

const officeBatchYieldEvery = 200;
const maxReportedPaths = 3;
const maxReportedFailures = 10;

export interface MailMerge {
  kind: OfficeKind;
  template: FillableTemplate;
  records: OfficeBatchRecord[];
  /** For every record that has no value of its own. */
  sharedValues: PlaceholderValues;
  filenamePrefix?: string;
  /** Returns the path under which the file is reported. */
  writeFile(name: string, bytes: Uint8Array): Promise<string>;
  abortSignal?: AbortSignal;
}

/** What the model is told of a merge. This stays short however many records there are. */
export interface MailMergeReport {
  written: number;
  failed: number;
  firstPaths: string[];
  firstFailures: string[];
  /** What the first record leaves unfilled in the template. */
  leftovers: string;
}

const valuesOf = (merge: MailMerge, { values }: OfficeBatchRecord) =>
  matchValues(merge.template.placeholders, new Map([...merge.sharedValues, ...values]));

const maxNamedRecords = 5;

/**
 * What does not fit between the template and the records, for the agent, before anything is written.
 * Empty when all fits. A table mostly has more columns than a letter needs: they only matter when a
 * field finds none of them.
 */
export function describeMisfits(
  merge: MailMerge,
  { filenameField = "", dataFile }: { filenameField?: string; dataFile?: string },
): string {
  const { placeholders } = merge.template;
  const filled = merge.records.map((record) => valuesOf(merge, record));
  const hasValue = (placeholder: string) => filled.some((values) => values.has(placeholder));
  const open = openPlaceholders(placeholders, hasValue);
  const known = new Set([...placeholders, filenameField].map(nameOfPlaceholder));
  const hasSpareColumns = dataFile !== undefined && placeholders.length > 0 && open.length === 0;
  const ofRecords = hasSpareColumns ? [] : merge.records.map(({ values }) => values);
  const names = new Set([merge.sharedValues, ...ofRecords].flatMap((values) => [...values.keys()]));
  const idle = [...names].filter((name) => !known.has(nameOfPlaceholder(name)));
  const gaps = placeholders.flatMap((each) => {
    const empty = filled.flatMap((values, index) => (values.get(each)?.trim() ? [] : index + 1));
    if (!hasValue(each) || empty.length === 0) return [];
    const more = empty.length > maxNamedRecords ? ", ..." : "";
    return `${each} (#${empty.slice(0, maxNamedRecords).join(", #")}${more})`;
  });
  const hasNames = merge.records.some(({ filename }) => filename?.trim());
  const line = (label: string, items: string[]) =>
    items.length > 0 ? [`${label}: ${items.join(", ")}`] : [];
  return [
    ...line("No value for", open),
    ...line("No value in some records for", gaps),
    ...line("No place in the template for", idle),
    ...line("No file names in", dataFile && filenameField && !hasNames ? [filenameField] : []),
  ].join("\n");
}

/** Writes one file for each record. A record that fails costs only its own file. */
export async function runMailMerge(merge: MailMerge): Promise<MailMergeReport> {
  const { kind, records, template } = merge;
  const nameOf = createBatchFileNamer(kind, records.length, merge.filenamePrefix);
  const [first] = records;
  const report: MailMergeReport = {
    written: 0,
    failed: 0,
    firstPaths: [],
    firstFailures: [],
    leftovers: first ? template.describeLeftovers(valuesOf(merge, first)) : "",
  };

  for (const [index, record] of records.entries()) {
    if (merge.abortSignal?.aborted) break;
    const position = index + 1;
    try {
      const name = nameOf(record.filename, position);
      const bytes = await template.generate(valuesOf(merge, record));
      const path = await merge.writeFile(name, bytes);
      if (++report.written <= maxReportedPaths) report.firstPaths.push(path);
    } catch (error) {
      if (++report.failed <= maxReportedFailures)
        report.firstFailures.push(`#${position}: ${errorMessage(error)}`);
    }
    // Writing lets other work run anyway, but records that fail may never reach the disk.
    if (position % officeBatchYieldEvery === 0) await setImmediate();
  }
  return report;
}
