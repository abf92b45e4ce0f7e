import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { errorMessage, validationError } from "#bridge/shared/errors.ts";
import { workerFile } from "#host/core/worker-files.ts";
import type { officeParsers, OfficeKind } from "../codec/index.ts";

export interface ParseRequest {
  kind: OfficeKind;
  bytes: Uint8Array;
  wantsText: boolean;
}

type Tree<Kind extends OfficeKind = OfficeKind> = Awaited<ReturnType<(typeof officeParsers)[Kind]>>;

export type ParseReply = { result: Tree | string } | { failure: string };

const timeoutMs = 60_000;
const maxMemoryMegabytes = 2048;

export const parseOfficeFile = <Kind extends OfficeKind>(kind: Kind, bytes: Uint8Array) =>
  readInThread({ kind, bytes, wantsText: false }) as Promise<Tree<Kind>>;

/** As a model reads it: Markdown for documents and slides, cells with addresses for sheets. */
export const readOfficeText = (kind: OfficeKind, bytes: Uint8Array) =>
  readInThread({ kind, bytes, wantsText: true }) as Promise<string>;

/**
 * Reads an office file in a thread: a few kilobytes can unpack to work for minutes, and the host has
 * to answer everybody else meanwhile.
 */
async function readInThread(request: ParseRequest): Promise<Tree | string> {
  const worker = new Worker(workerFile("office-parser"), {
    workerData: request,
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: maxMemoryMegabytes },
  });
  try {
    const signal = AbortSignal.timeout(timeoutMs);
    const [reply] = (await once(worker, "message", { signal }).catch((error: unknown) => {
      throw validationError(`This file is too large to be read here: ${errorMessage(error)}`);
    })) as [ParseReply];
    if ("failure" in reply) throw validationError(reply.failure);
    return reply.result;
  } finally {
    void worker.terminate();
  }
}
