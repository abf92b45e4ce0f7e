import { statSync } from "node:fs";
import { resolve } from "node:path";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { getTypeScriptCachePath } from "#host/core/folders.ts";
import { workerFile } from "#host/core/worker-files.ts";
import {
  exclusiveWorkerSlot,
  type ResidentHandle,
} from "#host/runner/processes/exclusive-worker-slot.ts";
import { readTypeScriptPackage } from "#host/apps/find-typescript.ts";
import { ExplorerProcess, type ProcessExit } from "./explorer-process.ts";
import { findProjectTypeScript } from "./find-config.ts";
import { type CodeExplorerInput, type ExplorationReport, projectKey } from "./protocol.ts";

const log = createLogger("code-explorer");

const idleStopMs = 300_000;
const crashLoopMs = 60_000;

interface Host {
  process: ExplorerProcess;
  resident: ResidentHandle;
}

/**
 * Answers questions about a project from a symbol graph. The graph can take gigabytes, so it lives
 * in a background process, which stays between requests to keep its indexes.
 */
export class CodeExplorer {
  readonly #program: string;
  #host: Host | undefined;
  #generation = 0;
  #lastRequestId = 0;
  #lastKey = "";
  #idleTimer: NodeJS.Timeout | undefined;
  readonly #installsByApp = new Map<string, string>();
  readonly #lastCrashByKey = new Map<string, number>();
  readonly #unavailableKeys = new Set<string>();

  constructor(program = workerFile("code-explorer")) {
    this.#program = program;
  }

  async requestCodeExploration(request: CodeExplorerInput): Promise<ExplorationReport> {
    const appPath = resolve(request.appPath);
    const input = { ...request, appPath, tsBuildInfoCacheDir: getTypeScriptCachePath() };
    this.#assertAvailable(projectKey(input));
    return exclusiveWorkerSlot.runExclusive("code-explorer", async () => {
      await this.#recycleHostOnTypeScriptChange(appPath);
      return this.#send(input);
    });
  }

  async stop(): Promise<void> {
    await this.#host?.resident.stop();
  }

  async #send(input: CodeExplorerInput): Promise<ExplorationReport> {
    const key = projectKey(input);
    this.#assertAvailable(key);
    this.#lastKey = key;
    clearTimeout(this.#idleTimer);
    this.#host ??= this.#startHost();
    const outcome = await this.#host.process.request(++this.#lastRequestId, input);
    if (!("success" in outcome)) {
      this.#assertAvailable(key);
      throw new Error(`Code explorer host exited with code ${outcome.code} before replying`);
    }
    this.#scheduleIdleStop();
    if (outcome.success) return outcome.data;
    log.error(`Code explorer host request failed: ${outcome.error}`);
    throw normalizeCodeExplorerError(outcome.error);
  }

  #startHost(): Host {
    const generation = ++this.#generation;
    log.info(`Starting code explorer host (generation ${generation})`);
    const process = new ExplorerProcess(this.#program, (exit) => {
      resident.clear();
      this.#host = undefined;
      clearTimeout(this.#idleTimer);
      if (!exit.wasRequested) this.#noteHostCrash(generation, exit);
    });
    const resident = exclusiveWorkerSlot.registerResidentProcess({
      kind: "code-explorer",
      reusable: true,
      token: process,
      stop: () => process.stop(),
    });
    return { process, resident };
  }

  #noteHostCrash(generation: number, { code, hadActiveRequest, fatalError }: ProcessExit): void {
    if (code === 0 && !hadActiveRequest) return;
    const pending = Number(hadActiveRequest);
    log.warn(
      `Code explorer host (generation ${generation}) exited with code ${code}; failing ${pending} pending request(s)`,
    );
    const isCrashLoop = hadActiveRequest && this.#blameProject(this.#lastKey);
    const exitReason = code === 0 ? "exited_with_pending_requests" : "nonzero_exit";
    sendTelemetryEvent("code_explorer:host_crash", {
      error: true,
      generation,
      reason: fatalError ? "v8_fatal_error" : exitReason,
      exit_code: code,
      pending_request_count: pending,
      had_active_request: hadActiveRequest,
      crash_loop_guard_triggered: isCrashLoop,
      ...(fatalError && {
        fatal_error_type: fatalError.type,
        fatal_error_location: fatalError.location,
      }),
    });
  }

  /** Returns whether the project is given up on. */
  #blameProject(key: string): boolean {
    const isCrashLoop = Date.now() - (this.#lastCrashByKey.get(key) ?? -Infinity) < crashLoopMs;
    this.#lastCrashByKey.set(key, Date.now());
    if (!isCrashLoop) return false;
    log.error(
      `Code explorer host died twice within ${crashLoopMs}ms while serving ${key.replace("\0", "::")}; marking it unavailable for this session`,
    );
    this.#unavailableKeys.add(key);
    return true;
  }

  #assertAvailable(key: string): void {
    if (!this.#unavailableKeys.has(key)) return;
    throw new VelkrinStudioError(
      "Code explorer is unavailable for this project in this session: the indexing process crashed repeatedly while building its index (the project is likely too large to index).",
      ErrorKind.Precondition,
    );
  }

  /** A process can't unload a compiler. */
  async #recycleHostOnTypeScriptChange(appPath: string): Promise<void> {
    const [before, now] = [this.#installsByApp.get(appPath), typeScriptInstallFingerprint(appPath)];
    this.#installsByApp.set(appPath, now);
    if (before === undefined || before === now || !this.#host) return;
    log.info(
      `Recycling code explorer host after the TypeScript installation changed for ${appPath}`,
    );
    await this.stop();
  }

  #scheduleIdleStop(): void {
    this.#idleTimer = setTimeout(() => {
      log.info("Killing idle code explorer host");
      this.stop().catch((error: unknown) =>
        log.error("Failed to stop idle code explorer host:", error),
      );
    }, idleStopMs);
  }
}

function typeScriptInstallFingerprint(appPath: string): string {
  const unavailable = "typescript-unavailable";
  try {
    const packagePath = findProjectTypeScript(appPath);
    if (!packagePath) return unavailable;
    const { version, compilerPath } = readTypeScriptPackage(packagePath);
    const files = [packagePath, compilerPath].map((path) => {
      const { mtimeMs, ctimeMs, size } = statSync(path);
      return [path, mtimeMs, ctimeMs, size];
    });
    return JSON.stringify([version, files]);
  } catch {
    return unavailable;
  }
}

/** Errors cross the process boundary as texts; those that are the project's get their kind back. */
function normalizeCodeExplorerError(message: string): Error {
  const precondition =
    /^(Failed to load TypeScript from|No TypeScript (configuration file|source files) found|TypeScript config error)/;
  if (precondition.test(message)) return new VelkrinStudioError(message, ErrorKind.Precondition);
  if (/^Invalid tsconfig_path|escapes project root/.test(message))
    return new VelkrinStudioError(message, ErrorKind.Validation);
  return new Error(message);
}

export const codeExplorer = new CodeExplorer();
