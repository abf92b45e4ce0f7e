import { once } from "node:events";
import { MessageChannel, Worker } from "node:worker_threads";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("spelling");

// The menu that wants the answer must not keep the user waiting.
const patienceMs = 700;
// The dictionary takes some 70 MB.
const idleMs = 5 * 60_000;

/** Returns better spellings of an English word, or null when it is right. */
export type SuggestSpelling = (word: string) => Promise<string[] | null>;

/** Loads its dictionary at the first word, and forgets it when nobody has asked for a while. */
export function createSpellChecker(): SuggestSpelling {
  let worker: Worker | null = null;
  let idleTimer: NodeJS.Timeout | undefined;
  const stop = () => {
    void worker?.terminate();
    worker = null;
  };
  return async (word) => {
    clearTimeout(idleTimer);
    idleTimer = setTimeout(stop, idleMs).unref();
    worker ??= startWorker();
    const { port1, port2 } = new MessageChannel();
    try {
      worker.postMessage({ word, answer: port2 }, [port2]);
      const signal = AbortSignal.timeout(patienceMs);
      const [answer] = (await once(port1, "message", { signal })) as [string[] | null];
      return answer;
    } catch {
      return null;
    } finally {
      port1.close();
    }
  };
}

// Some words take the better part of a second, in which the host could do nothing else.
function startWorker(): Worker {
  const packages = ["nspell", "dictionary-en"].map((name) => import.meta.resolve(name));
  const worker = new Worker(workerSource, { eval: true, workerData: packages });
  worker.on("error", (error) => log.error("The spell checker failed:", error));
  worker.unref();
  return worker;
}

const workerSource = `
  const { parentPort, workerData } = require("node:worker_threads");
  const loading = Promise.all(workerData.map((url) => import(url)));
  parentPort.on("message", async ({ word, answer }) => {
    const [nspell, dictionary] = await loading;
    globalThis.speller ??= nspell.default(dictionary.default);
    answer.postMessage(speller.correct(word) ? null : speller.suggest(word));
  });
`;
