import { hash } from "node:crypto";
import { mkdir, realpath, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { agentEvents } from "#bridge/contracts/agent.ts";
import type { ProblemReport } from "#bridge/contracts/misc.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { isVersionAtLeast } from "#bridge/shared/version.ts";
import { mayRunToolsOf } from "#host/apps/app-records.ts";
import { findInstalledPackage } from "#host/apps/find-typescript.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { prependPathEntry } from "#host/base/search-path.ts";
import { type BufferedProcessResult, spawnBuffered } from "#host/base/spawn-buffered.ts";
import { getTypeScriptCachePath } from "#host/core/folders.ts";
import { exclusiveWorkerSlot } from "#host/runner/processes/exclusive-worker-slot.ts";
import { managedPnpmEnv } from "#host/runner/processes/managed-tools.ts";
import {
  attachProblemSnippets,
  isConfigProblem,
  isTypedBySvelteKit,
  parseTypeScriptDiagnostics,
} from "./diagnostics.ts";
import { findTypeCheckConfigs, lacksOnlyBuild, resolveTypeScriptCli } from "./preconditions.ts";
import { standInFor } from "./stand-in-config.ts";

const log = createLogger("tsc");

const timeoutMs = 300_000;
const maxOutputBytes = 4 * 1024 * 1024;
/** A project's configuration may switch these on, and their output would hide the diagnostics. */
const quietArgs = [
  "--pretty",
  "--diagnostics",
  "--extendedDiagnostics",
  "--listFiles",
  "--listEmittedFiles",
  "--traceResolution",
].flatMap((option) => [option, "false"]);
/** A compiler refuses options that came later, and before 4.0 could keep nothing without writing all. */
const argsOfVersion = (version: string, buildInfoFile: string): string[] => [
  ...(isVersionAtLeast(version, "4.2.0") ? ["--explainFiles", "false"] : []),
  ...(isVersionAtLeast(version, "4.0.0")
    ? ["--incremental", "--tsBuildInfoFile", buildInfoFile]
    : ["--incremental", "false"]),
];

/** By the real path of a compiler and the time of its last change. */
const versions = new Map<string, string>();

interface Project {
  appPath: string;
  /** What the project brings along, its compiler among it. */
  mayRunTools: boolean;
  signal?: AbortSignal;
}

/** Checks a project with its own compiler, if that may run. Writes nothing into it. */
export function runTypeCheck(project: Project): Promise<ProblemReport> {
  return exclusiveWorkerSlot.runExclusive("tsc", () => check(project));
}

/**
 * Halfway through an installation the compiler or some types are missing, so this waits for its end.
 * Windows that show an older report of the app get the new one, whoever has asked for it.
 */
export async function checkTypesOfApp({
  appId,
  ...project
}: Omit<Project, "mayRunTools"> & { appId: number }): Promise<ProblemReport> {
  const request = { appId, operation: "check-types", resources: [readResourceClaim("packages")] };
  await appOperationCoordinator.run(request, () => project.signal?.throwIfAborted());
  const problems = await runTypeCheck({ ...project, mayRunTools: mayRunToolsOf(appId) });
  broadcastToWindows(agentEvents.problemsUpdate.channel, { appId, problems });
  return problems;
}

/** Programs that come with the projects whose components TypeScript does not read. */
const ownCheckers = [
  { checker: "svelte-check", files: ".svelte" },
  { checker: "@astrojs/check", files: ".astro" },
  { checker: "@angular/compiler-cli", files: ".html" },
];

async function check(project: Project): Promise<ProblemReport> {
  const reports: ProblemReport[] = [];
  const configPaths = await findTypeCheckConfigs(project.appPath, project.mayRunTools);
  for (const configPath of configPaths) {
    const cliPath = resolveTypeScriptCli(dirname(configPath), project.mayRunTools);
    reports.push(await checkConfig(project, cliPath, configPath));
  }
  const outcomes = reports.map(({ outcome }) => outcome);
  // Configurations share files, such as the types that a page and its server exchange.
  const problems = reports.flatMap((report) => report.problems);
  const unread = ownCheckers.filter(({ checker }) =>
    configPaths.some((path) => findInstalledPackage(dirname(path), checker)),
  );
  return {
    problems: [...new Map(problems.map((one) => [JSON.stringify(one), one])).values()],
    outcome: (["incomplete", "errors"] as const).find((one) => outcomes.includes(one)) ?? "passed",
    ...(unread.length > 0 && { unread }),
  };
}

async function checkConfig(
  project: Project,
  cliPath: string,
  configPath: string,
): Promise<ProblemReport> {
  const { appPath } = project;
  const version = await typeScriptCliVersion(project, cliPath);
  const cacheFolder = getTypeScriptCachePath();
  const cacheName = hash("sha256", [appPath, configPath, version].join("\0"));
  await mkdir(cacheFolder, { recursive: true });

  log.info(`Starting TypeScript ${version} CLI check for ${appPath}`);
  const run = await runTypeScriptCli(project, [
    cliPath,
    ...quietArgs,
    ...argsOfVersion(version, join(cacheFolder, `${cacheName}.tsbuildinfo`)),
    "--noEmit",
    "--project",
    standInFor(appPath, configPath, join(cacheFolder, cacheName)),
  ]);
  assertFinished(run);
  if (run.code === 0) return { problems: [], outcome: "passed" };

  const output = `${run.stdout}\n${run.stderr}`;
  const { diagnostics, skipped } = parseTypeScriptDiagnostics(output, appPath, configPath);
  if (skipped.length > 0) {
    log.warn(
      `Ignored ${skipped.length} unrecognized line(s) after parsing TypeScript diagnostics:`,
      skipped.slice(0, 3).map((line) => line.slice(0, 300)),
    );
  }
  const faults = diagnostics.filter((one) => !lacksOnlyBuild(one) && !isTypedBySvelteKit(one));
  if (faults.length === 0) return { problems: [], outcome: "passed" };
  const ofConfig = faults.filter(isConfigProblem);
  // First, since they may be the cause of all others, of which a model is only shown the beginning.
  const sorted = [...ofConfig, ...faults.filter((fault) => !isConfigProblem(fault))];
  return {
    problems: await attachProblemSnippets(sorted, appPath),
    outcome: ofConfig.length > 0 ? "incomplete" : "errors",
  };
}

function assertFinished(run: BufferedProcessResult): void {
  if (run.timedOut) throw new Error(`Type check timed out after ${timeoutMs / 1000}s`);
  if (run.aborted || run.signal)
    throw new Error(`Type check process terminated${run.signal ? ` with ${run.signal}` : ""}`);
  if (run.stdoutTruncated || run.stderrTruncated)
    throw new Error(`TypeScript diagnostic output exceeded ${maxOutputBytes} bytes`);
  if (run.code === null) throw new Error("TypeScript process exited without a status code");
}

async function typeScriptCliVersion(project: Project, cliPath: string): Promise<string> {
  const key = `${await realpath(cliPath)}:${(await stat(cliPath)).mtimeMs}`;
  const known = versions.get(key);
  if (known) return known;

  const { code, stdout, stderr } = await runTypeScriptCli(project, [cliPath, "--version"]);
  if (code !== 0) {
    const detail = stderr.trim() || stdout.trim() || `exit code ${code}`;
    throw new Error(`Failed to determine local TypeScript version: ${detail}`);
  }
  const version = /^Version (.+)$/.exec(stdout.trim())?.[1];
  if (!version)
    throw new Error(`Unexpected output from local TypeScript --version: ${stdout.trim()}`);
  versions.set(key, version);
  return version;
}

function runTypeScriptCli({ appPath, mayRunTools, signal }: Project, args: string[]) {
  const env = managedPnpmEnv();
  return spawnBuffered({
    command: "node",
    args,
    cwd: appPath,
    env: mayRunTools ? prependPathEntry(env, join(appPath, "node_modules", ".bin")) : env,
    signal,
    timeoutMs,
    maxOutputBytes,
    waitForCloseAfterForceKill: true,
  });
}
