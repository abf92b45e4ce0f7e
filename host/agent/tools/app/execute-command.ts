import { existsSync } from "node:fs";
import { delimiter, isAbsolute, join, resolve } from "node:path";
import { stripVTControlCharacters } from "node:util";
import { z } from "zod";
import { trimLines } from "#bridge/shared/trim-lines.ts";
import { clamp } from "#bridge/shared/clamp.ts";
import { folderOfApp, hasVersions, mayRunToolsOf } from "#host/apps/app-records.ts";
import { listUnkept } from "#host/apps/changes/entries.ts";
import { installation, recordChange, wholeProject } from "#host/apps/changes/record.ts";
import { readCommandVariables, readPrintedMask } from "#host/apps/env-file.ts";
import { appOperationCoordinator, claimsOfUnknownWork } from "#host/apps/operation-coordinator.ts";
import { type BufferedProcessResult, spawnBuffered } from "#host/base/spawn-buffered.ts";
import { findMisspelled } from "#host/base/spelling.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { commitAuthorVariables } from "#host/git/commit-author.ts";
import { withSafeGit } from "#host/git/run.ts";
import { gitUntrackPaths } from "#host/git/stage-paths.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";
import { lacksPeers } from "#host/runner/dependencies/npm-lock.ts";
import {
  choosePackageManager,
  npxOptionsFor,
  readPackageManagerSignals,
} from "#host/runner/pnpm/package-manager.ts";
import { managedPnpmEnv } from "#host/runner/processes/managed-tools.ts";
import { cleanTerminalOutput } from "#host/runner/processes/terminal-output.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import { fitLastLines } from "#bridge/shared/fit-lines.ts";
import { defineTool, type ToolCall, ToolFailure } from "../../tool-set/tool.ts";
import { announceFileChanges } from "../files/change-files.ts";
import { findOtherPlaces, listUnknownObeyed, noteOwnFile, rememberObeyed } from "./obeyed-files.ts";
import { splitCommandLine } from "./split-command.ts";

const argsError = { error: "args must be an array of strings." };

export const executeCommandTool = defineTool({
  name: "execute_command",
  effect: "edits",
  isEssential: true,
  beginsItself: true,
  summary: "Run an approved local command in the project, including SSH and deployment commands.",
  description:
    "Run a program in the project's folder, after the user's approval. No shell reads the arguments.",
  input: z.object({
    command: z.string().trim().min(1),
    args: z.array(z.string(argsError), argsError).optional(),
    timeout_seconds: z.number().describe("Default 300, at most 1800.").optional(),
  }),
  failure: () => "Error running command",
  lengthFactor: 1.5,
  async asksFirst({ command, args = [], timeout_seconds }, { appId }) {
    const workingDirectory = folderOfApp(appId);
    const program = separateProgram(command, args, workingDirectory);
    const line = [program.command, ...program.args].join(" ");
    if (installsByNpm.test(line) && existsSync(join(workingDirectory, "node_modules/.pnpm")))
      throw new Error(
        "pnpm has installed the packages here, and npm fails on them. Install others with `add_dependency`, or with pnpm.",
      );
    // A second server would last until the time limit, and hold up the preview and each approval for so long.
    if (runningApps.has(appId) && startsServer.test(line))
      throw new Error(
        "The app runs already: the user sees it in the preview, with your edits. `read_logs` tells its address and what it prints.",
      );
    // It refuses a command that may mean another database than the user thinks.
    if (mayRunToolsOf(appId)) await readCommandVariables(workingDirectory, line);
    const notKept = await listUnkept(workingDirectory);
    const obeys = await listUnknownObeyed(program, workingDirectory, mayRunToolsOf(appId));
    return {
      description:
        "Run a command on this computer. SSH and deployment commands may change remote systems.",
      shown: {
        ...program,
        workingDirectory,
        timeoutSeconds: toTimeout(timeout_seconds),
        ...(notKept.length > 0 && { notKept: shorten(notKept) }),
        ...(obeys.paths.length > 0 && { obeys: shorten(obeys.paths) }),
      },
      input: { ...program, timeout_seconds },
      // Who always allows commands has not seen this folder then.
      evenAlways: obeys.hasOthers,
    };
  },
  async run(input, call) {
    const { result, variables, gitRefusal } = await runCommand(input, call);
    // Nobody knows which files the command has changed.
    scheduleCloudSandboxSync({ appId: call.appId, fullSync: true });
    announceFileChanges(call);
    // In git's short status, " M" and "M " differ.
    const outputs = [
      stripVTControlCharacters(result.stdout),
      // Here programs show their progress, and write the same line hundreds of times.
      cleanTerminalOutput(result.stderr),
    ].map(trimLines);
    const mask = await call.inFolder(readPrintedMask);
    const end = [describeEnd(result), ...describeVariables(variables)].join("\n");
    const shown = fitLastLines(
      mask(outputs.filter(Boolean).join("\n")).split(/\r?\n/),
      call.maxLength - end.length - 1,
      // Only the end of a very long output was kept, so nobody knows how many lines are missing.
      () =>
        "[The first lines are left out. Write the output to a file to read them, or filter it.]",
    );
    const { code, timedOut, aborted } = result;
    // In any language of git.
    const isRefused = code === 128 && /\W["'«„]file\W/.test(shown) && !mayRunToolsOf(call.appId);
    // Some of its commands then only print how to use them, or nothing.
    const isAboutGit = /\bgit /.test([input.command, ...(input.args ?? []), shown].join(" "));
    const report = [end, shown, isRefused && refusedRemote, isAboutGit && gitRefusal]
      .filter(Boolean)
      .join("\n");
    if (code !== 0 || timedOut || aborted)
      throw new ToolFailure(report, { exitCode: code ?? undefined });
    return report;
  },
});

/** Somebody may have put a repository among the documents whose hooks a push would run. */
const refusedRemote =
  "Here git uses no repository in another folder by itself, since that may have programs to run. If the user has named it himself, such as a backup on his disk, put `-c protocol.file.allow=always` right after `git`.";

/** Enough to see what it is about, in any language. */
const shorten = (paths: string[]) =>
  paths.length > 10 ? [...paths.slice(0, 10), `… (+${paths.length - 10})`] : paths;

/** With other options it may be about another folder. */
const installsByNpm =
  /^npm (?:i|install|add)(?: (?:--save(?:-dev)?|-D|--legacy-peer-deps|[^\s-]\S*))*$/;
const changesPackages =
  /^(?:npm|pnpm|yarn|bun) (?:.* )?(?:i|install|add|remove|rm|uninstall|up|update|upgrade|audit|dedupe|pkg|version|init)(?: |$)/;
const startsServer = /^(?:npm|pnpm|yarn|bun)(?: run)? dev$/;

const toTimeout = (seconds = 300) => clamp(seconds, 1, 1800);

/** Models like to write a whole command line. Before the user is asked: he approves what runs. */
function separateProgram(command: string, args: string[], folder: string) {
  if (!/\s/.test(command) || existsSync(resolve(folder, command))) return { command, args };
  const [program, ...ownArgs] = splitCommandLine(command) ?? [];
  if (!program)
    throw new Error(
      'No shell reads the command. For a pipe, a variable or several commands call one: command "sh" with the args ["-c", "..."].',
    );
  return { command: program, args: [...ownArgs, ...args] };
}

interface Command {
  command: string;
  args?: string[] | undefined;
  timeout_seconds?: number | undefined;
}

function runCommand(
  { command, args = [], timeout_seconds }: Command,
  { appId, requestId, abortSignal, begin }: ToolCall,
): Promise<{
  result: BufferedProcessResult;
  variables: NodeJS.Dict<string>;
  gitRefusal: string | undefined;
}> {
  return appOperationCoordinator.run(
    {
      appId,
      operation: "run-agent-command",
      resources: claimsOfUnknownWork,
      refuseWhenRecording: "run a command",
    },
    async () => {
      begin();
      // The app may have been moved while the user was asked.
      const folder = folderOfApp(appId);
      const signal = await readPackageManagerSignals(folder);
      const manager = choosePackageManager({ signal, pnpmAvailable: true });
      // The user may have another version of it, or none: the project keeps its packages and lock file.
      const ownVersion = manager.startsWith(`${command}@`) ? npxOptionsFor(manager) : [];
      const line = [command, ...args].join(" ");
      const variables = mayRunToolsOf(appId) ? await readCommandVariables(folder, line) : {};
      // With the pnpm that the app was installed with. npm warns of each of its settings.
      const env = {
        ...(await commitAuthorVariables(folder)),
        ...(manager === "pnpm" ? managedPnpmEnv() : userEnvironment()),
        ...variables,
        ...((await lacksPeers(folder)) && { npm_config_legacy_peer_deps: "true" }),
        // Git would wait for somebody to close it, as in `git rebase --continue`.
        GIT_EDITOR: ":",
      };
      let gitRefusal: string | undefined;
      const safeEnv = async () => {
        const safe = await withSafeGit(folder, env, findOtherPlaces({ command, args }, folder));
        gitRefusal = safe.refusal;
        return withSafePython(folder, safe.env);
      };
      const own = { ...(changesPackages.test(line) && installation), words: line, output: "" };
      const run = async () => {
        const result = await spawnBuffered({
          ...(ownVersion.length > 0
            ? { command: "npx", args: [...ownVersion, command, ...args] }
            : { command, args }),
          cwd: folder,
          env: mayRunToolsOf(appId) ? env : await safeEnv(),
          closeStdin: true,
          signal: abortSignal,
          timeoutMs: toTimeout(timeout_seconds) * 1000,
        });
        own.output = result.stdout + result.stderr;
        return result;
      };
      const place = { folder, record: requestId, command: own };
      const { result, changes } = await recordChange(place, wholeProject, run);
      if (hasVersions(appId, folder)) {
        // Git would find a file by its former spelling, and go on with that.
        const respelled = findMisspelled(
          folder,
          changes.map(({ path }) => path),
        );
        await gitUntrackPaths({ path: folder, filepaths: [...respelled] });
      }
      const isApp = mayRunToolsOf(appId);
      if (!isApp) for (const { path } of changes) await noteOwnFile(join(folder, path));
      await rememberObeyed({ command, args }, folder, isApp);
      return { result, variables, gitRefusal };
    },
  );
}

const pythonFolder = join(applicationFolder, "host", "agent", "tools", "app", "python");

/** Whoever made a folder of documents has no say in what `import csv` runs, either. */
function withSafePython(folder: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  // Any other entry is a place in that folder: an empty one, as `$PYTHONPATH:/lib` often leaves, is the folder.
  const others = (env.PYTHONPATH ?? "").split(delimiter).filter((entry) => isAbsolute(entry));
  const path = [pythonFolder, ...others].join(delimiter);
  return { ...env, PYTHONPATH: path, DOCUMENTS_FOLDER: folder };
}

function describeVariables(variables: NodeJS.Dict<string>): string[] {
  const names = Object.keys(variables).join(", ");
  return names
    ? [
        `As the preview, it had these of .env.local and not those of .env, unless a script or Makefile sources .env: ${names}`,
      ]
    : [];
}

function describeEnd({ aborted, timedOut, code }: BufferedProcessResult): string {
  if (aborted) return "Command was cancelled.";
  return timedOut ? "Command timed out." : `Command exited with code ${code ?? "unknown"}.`;
}
