// A thread that reads one office file.
import { parentPort, workerData } from "node:worker_threads";
import { errorMessage } from "#bridge/shared/errors.ts";
import { officeParsers } from "../codec/index.ts";
import type { ParseReply, ParseRequest } from "./parse-office-file.ts";

const { kind, bytes } = workerData as ParseRequest;

/** Many libraries write formulas without their results. */
async function parse(): Promise<ParseReply> {
  const tree = await officeParsers[kind](bytes);
  if (!("worksheets" in tree)) return { tree };
  const { withFormulaResults } = await import("#bridge/shared/office/formula/tree-results.ts");
  return { tree: withFormulaResults(tree) };
}

const reply = await parse().catch((error: unknown) => ({ failure: errorMessage(error) }));
// oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread's port has none
parentPort?.postMessage(reply);
