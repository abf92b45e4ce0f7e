// A thread that reads one office file.
import { parentPort, workerData } from "node:worker_threads";
import { errorMessage } from "#bridge/shared/errors.ts";
import { officeParsers } from "../codec/index.ts";
import type { ParseReply, ParseRequest } from "./parse-office-file.ts";

const { kind, bytes, wantsText } = workerData as ParseRequest;

/** Many libraries write formulas without their results. */
async function parse() {
  const tree = await officeParsers[kind](bytes);
  if (!("worksheets" in tree)) return tree;
  const { withFormulaResults } = await import("#bridge/shared/office/formula/tree-results.ts");
  return withFormulaResults(tree);
}

async function read(): Promise<ParseReply> {
  const tree = await parse();
  if (!wantsText) return { result: tree };
  const { officeTreeToText } = await import("../model/to-markdown.ts");
  return { result: officeTreeToText(tree) };
}

const reply = await read().catch((error: unknown) => ({ failure: errorMessage(error) }));
// oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread's port has none
parentPort?.postMessage(reply);
