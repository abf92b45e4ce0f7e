import type { ChildProcess } from "node:child_process";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { startProcess } from "#host/base/processes.ts";
import type { CodeExplorerInput, CodeExplorerReply, CodeExplorerResult } from "./protocol.ts";

const log = createLogger("code-explorer");

/** The worker forces collections to measure what its indexes cost. */
const runtimeOptions = ["--expose-gc", "--max-old-space-size=3584"];

/** Enough for the engine's last words, which end with a native stack trace. */
const keptStderrLength = 16_384;

/** A failure of the JavaScript engine itself, usually a heap that is used up. */
interface FatalError {
  type: "FatalError";
  location: string;
}

export interface ProcessExit {
  /** The exit code, or the signal that ended the process. */
  code: number | string;
  wasRequested: boolean;
  hadActiveRequest: boolean;
  fatalError: FatalError | undefined;
}

/** One background process. The exclusive slot gives it one request at a time. */
export class ExplorerProcess {
  readonly #child: ChildProcess;
  readonly #exit = Promise.withResolvers<ProcessExit>();
  #isStopRequested = false;
  #active:
    | { requestId: number; resolve(outcome: CodeExplorerResult | ProcessExit): void }
    | undefined;

  /** `onExit` is called before whatever waits for the exit continues. */
  constructor(program: string, onExit: (exit: ProcessExit) => void) {
    this.#child = startProcess(process.execPath, [...runtimeOptions, program], {
      stdio: ["ignore", "ignore", "pipe", "ipc"],
    });
    let stderr = "";
    this.#child.stderr?.setEncoding("utf8").on("data", (text: string) => {
      log.info(text.trimEnd());
      stderr = (stderr + text).slice(-keptStderrLength);
    });
    this.#child.on("error", (error) =>
      log.error(`Code explorer host error: ${errorMessage(error)}`),
    );
    this.#child.on("message", (reply: CodeExplorerReply) => {
      if (reply.requestId === this.#active?.requestId) this.#settle(reply);
    });
    // Unlike "exit", this also follows a start that failed.
    this.#child.once("close", (code, signal) => {
      const fatalError = findFatalError(stderr, signal);
      if (fatalError) {
        const { type, location } = fatalError;
        log.error(`Code explorer host fatal error: ${type} at ${location}`, stderr);
      }
      const exit = {
        code: code ?? signal ?? "unknown",
        wasRequested: this.#isStopRequested,
        hadActiveRequest: this.#active !== undefined,
        fatalError,
      };
      onExit(exit);
      this.#settle(exit);
      this.#exit.resolve(exit);
    });
  }

  /** Ends with the reply or with the exit; building an index may take any time. */
  request(requestId: number, input: CodeExplorerInput): Promise<CodeExplorerResult | ProcessExit> {
    return new Promise((resolve) => {
      this.#active = { requestId, resolve };
      this.#child.send({ requestId, input });
    });
  }

  async stop(): Promise<void> {
    this.#isStopRequested = true;
    this.#child.kill("SIGKILL");
    await this.#exit.promise;
  }

  #settle(outcome: CodeExplorerResult | ProcessExit): void {
    this.#active?.resolve(outcome);
    this.#active = undefined;
  }
}

/**
 * Node has no event for this: it prints "FATAL ERROR: <location> <message>" and aborts, which on
 * Windows is an exit code and no signal. Only the location of a failed allocation has blanks.
 */
function findFatalError(stderr: string, signal: NodeJS.Signals | null): FatalError | undefined {
  const location = /^FATAL ERROR: (.+(?= Allocation failed)|\S+)/m.exec(stderr)?.[1];
  if (location === undefined && signal !== "SIGABRT") return undefined;
  return { type: "FatalError", location: location ?? "unknown" };
}
