// A thread that reads one office file.
import { parentPort, workerData } from "node:worker_threads";
import { errorMessage } from "#bridge/shared/errors.ts";
import { officeParsers } from "../codec/index.ts";
import type { ParseReply, ParseRequest } from "./parse-office-file.ts";

const { kind, bytes } = workerData as ParseRequest;
const reply = await officeParsers[kind](bytes).then(
  (tree): ParseReply => ({ tree }),
  (error: unknown): ParseReply => ({ failure: errorMessage(error) }),
);
// oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread's port has none
parentPort?.postMessage(reply);
