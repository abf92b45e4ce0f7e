import { setImmediate } from "node:timers/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { OfficeKind } from "../codec/index.ts";
import type { ColorChoice } from "../model/color-schemes.ts";
import { describeLeftovers, instantiateOfficeTemplate } from "../templates/instantiate.ts";
import { type PlaceholderValues, withBracketedKeys } from "../templates/placeholders.ts";
import { describeReplacement, resolveOfficeTemplate } from "../templates/registry.ts";
import { createBatchFileNamer } from "./file-names.ts";
import type { OfficeBatchRecord } from "./records.ts";

const officeBatchYieldEvery = 200;
const maxReportedPaths = 3;
const maxReportedFailures = 10;

export interface MailMerge extends ColorChoice {
  kind: OfficeKind;
  template?: string;
  records: OfficeBatchRecord[];
  /** For every record that has no value of its own. */
  sharedValues: PlaceholderValues;
  filenamePrefix?: string;
  /** Returns the path under which the file is reported. */
  writeFile(name: string, bytes: Uint8Array): Promise<string>;
  abortSignal?: AbortSignal;
}

/** It stays short however many records there are. */
export interface MailMergeReport {
  written: number;
  failed: number;
  firstPaths: string[];
  firstFailures: string[];
  /** What the first record leaves unfilled in the template. */
  leftovers: string;
}

/** Writes one file for each record. A record that fails costs only its own file. */
export async function runMailMerge(merge: MailMerge): Promise<MailMergeReport> {
  const { kind, records } = merge;
  const template = resolveOfficeTemplate(kind, merge.template);
  const generate = instantiateOfficeTemplate(template, merge);
  const nameOf = createBatchFileNamer(kind, records.length, merge.filenamePrefix);
  const shared = withBracketedKeys(merge.sharedValues);
  const valuesOf = ({ values }: OfficeBatchRecord) =>
    new Map([...shared, ...withBracketedKeys(values)]);
  const leftovers = [
    describeReplacement(kind, merge.template),
    records[0] ? describeLeftovers(template, valuesOf(records[0])) : "",
  ];
  const report: MailMergeReport = {
    written: 0,
    failed: 0,
    firstPaths: [],
    firstFailures: [],
    leftovers: leftovers.filter(Boolean).join("\n"),
  };

  for (const [index, record] of records.entries()) {
    if (merge.abortSignal?.aborted) break;
    const position = index + 1;
    try {
      const name = nameOf(record.filename, position);
      const bytes = await generate(valuesOf(record));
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
