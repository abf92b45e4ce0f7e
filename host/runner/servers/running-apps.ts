import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";
import type { Worker } from "node:worker_threads";
import type { AppOutputEvent } from "#bridge/contracts/misc.ts";
import { externalError } from "#bridge/shared/errors.ts";
import { type AppRunUrl, noPageFailure } from "#bridge/shared/machines/app-run.ts";
import type { CodeLoads } from "#bridge/shared/preview-proxy.ts";
import type { ServerVariables } from "#host/apps/env-file.ts";
import { readSettings } from "#host/core/settings/index.ts";
import type { AppRunOutputSink } from "../app-run/output-sink.ts";
import type { Server } from "./serve-command.ts";

export type AppRuntimeMode = AppRunUrl["mode"];

export function readRuntimeMode(): AppRuntimeMode {
  return readSettings().runtimeMode2 ?? "host";
}

/** What a start needs to know of the app. */
export interface AppStart {
  appId: number;
  appPath: string;
  output: AppRunOutputSink;
  isNeon: boolean;
  installCommand: string | null;
  startCommand: string | null;
  /** Where the app's server listens, for one that does not print its address. */
  previewUrl: string | null;
  variables?: ServerVariables;
}

export interface PreviewProxy {
  worker: Worker;
  originalUrl: string;
  /** Sent to a cloud sandbox with every request. */
  authToken: string | undefined;
  /** New with every worker; the recorder and sign-in scripts in the page ask for it. */
  authBootstrapToken: string;
  codeLoads: CodeLoads;
  /** Known once the proxy listens, which is when the preview is ready. */
  url?: string;
  failure?: Error;
}

interface Run {
  readonly appId: number;
  /** A later start that takes the server over replaces it with its own. */
  output: AppRunOutputSink;
  lastViewedAt: number;
  /** The packages are there, and the server itself starts. */
  isInstalled?: boolean;
  proxy?: PreviewProxy | undefined;
  isStopping?: boolean;
  /** The recording of a test is restarting the app, and must not end with the old process. */
  recordingOwnedRestart?: boolean;
}

export interface LocalRun extends Run {
  readonly mode: "host" | "docker";
  /** The address on which the app's server was told to listen. */
  readonly address?: string | undefined;
  /** Where that server listens when the user starts it himself. */
  readonly usualPort?: number | undefined;
  /** What the project's files named when it started. None for the app's own commands. */
  readonly server?: Server | undefined;
  /** The server is ours, and tells of each change that the app's pages show. */
  readonly tellsChanges?: boolean | undefined;
  /** The shell that runs the command, or the `docker run` client. */
  readonly process: ChildProcessWithoutNullStreams;
  readonly startedAt: number;
  /** The one that it would take by itself was taken. */
  readonly hasOtherPort: boolean;
  /** Another program has the port that we would give to the app. */
  readonly lacksOwnPort: boolean;
  readonly closed: Promise<void>;
  /** Those with which the server has started. */
  readonly variables?: ServerVariables | undefined;
  /** The versions of the packages with which the server has started. */
  packages?: Promise<Map<string, string>>;
  /** What the server has asked, until the user answers. */
  question?: string | undefined;
}

export interface CloudRun extends Run {
  readonly mode: "cloud";
  readonly appPath: string;
  readonly sandboxId: string;
  logStream?: AbortController;
  syncErrorMessage: string | null;
}

export type RunningApp = LocalRun | CloudRun;

/** The apps whose development server runs, by their id. */
export const runningApps = new Map<number, RunningApp>();

/** Whether the app's pages need nobody else to tell them of changed files. */
export function tellsChanges(appId: number): boolean {
  const run = runningApps.get(appId);
  return run !== undefined && run.mode !== "cloud" && run.tellsChanges === true;
}

/** False for a run that has ended, whatever runs in its place. */
export function isCurrentRun(run: RunningApp): boolean {
  return runningApps.get(run.appId) === run;
}

export function getRunningAppProcessPids(): { appId: number; pid: number }[] {
  return [...runningApps.values()].flatMap((run) =>
    run.mode === "host" && run.process.pid ? { appId: run.appId, pid: run.process.pid } : [],
  );
}

/** For a window that comes to the app later: the server still waits for the answer. */
export function findOpenQuestion(appId: number): AppOutputEvent | null {
  const run = runningApps.get(appId);
  if (!run || run.mode === "cloud" || run.question === undefined) return null;
  return { type: "input-requested", appId, message: run.question };
}

const installPollMs = 500;

/** Resolves also when the run ends before its packages are there. */
export async function untilInstalled(run: RunningApp): Promise<void> {
  while (isCurrentRun(run) && !run.isInstalled)
    await wait(installPollMs, undefined, { ref: false });
}

const readyPollMs = 20;

/** The packages may take as long as they need. */
const readyTimeoutMs = 120_000;
/** Some never have a page: the "server" of a library is its compiler. */
const lateMs = 30_000;

export interface ReadyWait {
  signal?: AbortSignal;
  onInstalled?(): void;
  /** Whoever works with the server, as a command does, need not wait for a page any longer. */
  onLate?(): void;
}

export async function waitForAppPreviewReady(
  appId: number,
  { signal, onInstalled, onLate }: ReadyWait = {},
): Promise<void> {
  let startedAt = Date.now();
  let run: RunningApp | undefined;
  for (; Date.now() < startedAt + readyTimeoutMs; await wait(readyPollMs)) {
    signal?.throwIfAborted();
    run = runningApps.get(appId);
    if (!run) throw externalError("The app process exited before the preview became ready");
    if (run.proxy?.failure) throw run.proxy.failure;
    if (run.proxy?.url) return;
    if (run.isInstalled) onInstalled?.();
    else if (run.mode !== "cloud") startedAt = Date.now();
    if (Date.now() > startedAt + lateMs) onLate?.();
  }
  throw externalError(
    run?.isInstalled ? noPageFailure : "Timed out waiting for the app preview to become ready",
  );
}
