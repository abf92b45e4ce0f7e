// A thread that reads office files.
import { parentPort } from "node:worker_threads";
import { errorMessage } from "#bridge/shared/errors.ts";
import { emptyOfficeFile, officeParsers, parseDocumentToEdit } from "../codec/index.ts";
import "../user-country.ts";
import type { ParseReply, ParseRequest } from "./parse-office-file.ts";

/** Many libraries write formulas without their results. */
async function parse({ kind, bytes, wants }: ParseRequest) {
  // The other kinds have no separate form for editing: their trees come out the same for both tree
  // requests.
  if (kind === "docx" && wants === "tree to edit") return parseDocumentToEdit(bytes);
  const tree = await officeParsers[kind](bytes);
  if (!("worksheets" in tree)) return tree;
  const { withFormulaResults } = await import("#bridge/shared/office/formula/tree-results.ts");
  return withFormulaResults(tree);
}

/**
 * The remarks are read from the same bytes as the tree, since the text made from the tree doesn't
 * hold them.
 */
async function read(sent: ParseRequest): Promise<ParseReply> {
  // For a new document, Windows and others make a file without any content.
  const bytes = sent.bytes.length > 0 ? sent.bytes : await emptyOfficeFile(sent.kind);
  const request = { ...sent, bytes };
  const tree = await parse(request);
  if (request.wants.startsWith("tree")) return { result: tree };
  const { officeTreeToText } = await import("../model/to-markdown.ts");
  const text = officeTreeToText(tree);
  if (request.wants === "text") return { result: text };
  const { readRemarks } = await import("../codec/read-remarks.ts");
  const remarks = readRemarks(bytes);
  const notes = [
    "Comments, changes that nobody has accepted yet, diagrams, charts, pictures, text boxes, pivot tables and what is struck out or hidden:",
    ...remarks,
  ];
  // The heading is the first item of `notes`, so the separator puts a dash before each remark but
  // none before the heading. Two remarks make three lines. Without remarks the heading is dropped,
  // too.
  return { result: remarks.length > 0 ? `${text}\n\n${notes.join("\n- ")}` : text };
}

/**
 * A failure has to become a reply as well: the reader waits for a message, and would otherwise
 * learn nothing of the cause.
 */
async function answer(request: ParseRequest): Promise<void> {
  const reply = await read(request).catch((error: unknown) => ({ failure: errorMessage(error) }));
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread's port has none
  parentPort?.postMessage(reply);
}

parentPort?.on("message", (request: ParseRequest) => void answer(request));
