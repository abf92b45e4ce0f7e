import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { errorMessage, validationError } from "#bridge/shared/errors.ts";
import { workerFile } from "#host/core/worker-files.ts";
import type { officeParsers, OfficeKind } from "../codec/index.ts";

export interface ParseRequest {
  kind: OfficeKind;
  bytes: Uint8Array;
  wants: TreeForm | TextPart;
}

/** An editor also shows the signs of notes. */
type TreeForm = "tree" | "tree to edit";

/** Notes tell a model what the text itself does not show, such as comments. */
type TextPart = "text" | "text with notes";

type Tree<Kind extends OfficeKind = OfficeKind> = Awaited<ReturnType<(typeof officeParsers)[Kind]>>;

export type ParseReply = { result: Tree | string } | { failure: string };

const timeoutMs = 60_000;
const maxMemoryMegabytes = 2048;

/**
 * Reads office files in a thread, one after another: a few kilobytes can unpack to work for minutes, and
 * the host has to answer everybody else meanwhile.
 */
export class OfficeReader {
  #thread: Worker | undefined;

  /** As a model reads it: Markdown for documents and slides, cells with addresses for sheets. */
  readText(
    kind: OfficeKind,
    bytes: Uint8Array,
    wants: TextPart = "text with notes",
  ): Promise<string> {
    return this.#read({ kind, bytes, wants }) as Promise<string>;
  }

  parse<Kind extends OfficeKind>(
    kind: Kind,
    bytes: Uint8Array,
    wants: TreeForm = "tree",
  ): Promise<Tree<Kind>> {
    return this.#read({ kind, bytes, wants }) as Promise<Tree<Kind>>;
  }

  async #read(request: ParseRequest): Promise<Tree | string> {
    const thread = (this.#thread ??= new Worker(workerFile("office-parser"), {
      execArgv: [],
      resourceLimits: { maxOldGenerationSizeMb: maxMemoryMegabytes },
    }));
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread has none
    thread.postMessage(request);
    const signal = AbortSignal.timeout(timeoutMs);
    const [reply] = (await once(thread, "message", { signal }).catch((error: unknown) => {
      this.close();
      throw validationError(`This file is too large to be read here: ${errorMessage(error)}`);
    })) as [ParseReply];
    if ("failure" in reply) throw validationError(reply.failure);
    return reply.result;
  }

  close(): void {
    void this.#thread?.terminate();
    this.#thread = undefined;
  }
}

async function readOnce<Result>(read: (reader: OfficeReader) => Promise<Result>): Promise<Result> {
  const reader = new OfficeReader();
  try {
    return await read(reader);
  } finally {
    reader.close();
  }
}

export const parseOfficeFile = <Kind extends OfficeKind>(
  kind: Kind,
  bytes: Uint8Array,
  wants?: TreeForm,
) => readOnce((reader) => reader.parse(kind, bytes, wants));

export const readOfficeText = (kind: OfficeKind, bytes: Uint8Array, wants?: TextPart) =>
  readOnce((reader) => reader.readText(kind, bytes, wants));
