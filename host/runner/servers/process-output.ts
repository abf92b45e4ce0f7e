import { existsSync, realpathSync } from "node:fs";
import { join, relative } from "node:path";
import type { Readable } from "node:stream";
import { missedPort } from "#bridge/shared/machines/app-run.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { readPrintedMask } from "#host/apps/env-file.ts";
import { isSidePart } from "#host/apps/side-part.ts";
import { describeProcesses } from "#host/base/describe-processes.ts";
import { createLogger } from "#host/base/logging.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { AnsiEscapeStripper } from "../processes/terminal-output.ts";
import { installedLine } from "./dev-command.ts";
import { listPorts, rankOf } from "./follow-listeners.ts";
import { listListeners } from "./listeners.ts";
import { findHolder, notePortConflict } from "./port-conflicts.ts";
import { getAppPort } from "./ports.ts";
import { ensurePreviewProxy } from "./preview-proxy.ts";
import type { AppStart, LocalRun } from "./running-apps.ts";

const log = createLogger("app_runtime_service");

const yesOrNoPrompt = /›\s*\(y\/n\)$/i;

/** A server that prints more than this has to wait, or it would fill our memory and the window's. */
const floodLimit = { characters: 256 * 1024, periodMs: 100 };

const keptOutputLength = 65_536;

/** How much of each piece is logged; a flood would push everything else out of our own log. */
const loggedLength = 4_096;

/** Passes a server's output on and acts on it. Returns a function that reads the end of it. */
export function attachAppProcessOutput(
  run: LocalRun,
  start: AppStart,
  onInstalled: () => void,
): () => string {
  const { process: child } = run;
  const name = `App ${run.appId} (PID: ${child.pid})`;
  const findAddresses = createAddressFinder();
  const followAddress = createAddressFollower(run, start);
  let tail = "";
  const keep = (message: string) => {
    tail = (tail + message).slice(-keptOutputLength);
    // Of several programs that the app consists of, the others may go on.
    if (message.includes(missedPort)) notePortConflict(run.appId, message);
  };

  let logged = Promise.resolve();
  /** The secrets are read each time: a database may be connected while the app runs. */
  const logPrinted = (level: "debug" | "info", stream: string, message: string) => {
    logged = logged.then(async () => {
      const mask = await readPrintedMask(start.appPath);
      log[level](`${name} ${stream}: ${mask(message).slice(0, loggedLength)}`);
    });
  };

  readText(child.stdout, (message) => {
    logPrinted("debug", "stdout", message);
    // pnpm reports the end that we asked for as a failure, with `--filter` in words of its own.
    if (run.isStopping && /ELIFECYCLE|ERR_PNPM_RECURSIVE_RUN/.test(message)) return;
    keep(message);
    if (!run.isInstalled && tail.includes(installedLine)) {
      run.isInstalled = true;
      onInstalled();
    }
    if (start.isNeon && message.includes("created or renamed from another")) {
      child.stdin.write("\r\n");
      log.info(`${name} wrote enter to stdin to automatically respond to drizzle push input`);
    }
    if (yesOrNoPrompt.test(message.trimEnd().slice(-100))) {
      run.question = message;
      run.output.send({ type: "input-requested", message });
      return;
    }
    run.output.enqueue({ type: "stdout", message });
    for (const address of findAddresses(message)) followAddress(address);
  });
  readText(child.stderr, (message) => {
    // Not as an error: that would be printed in the terminal in which the host was started.
    logPrinted("info", "stderr", message);
    keep(message);
    run.output.enqueue({ type: "stderr", message });
  });
  return () => tail;
}

function readText(stream: Readable, onText: (text: string) => void): void {
  const stripper = new AnsiEscapeStripper();
  let period = { endsAt: 0, characters: 0 };
  stream.setEncoding("utf8").on("data", (chunk: string) => {
    const now = performance.now();
    if (now >= period.endsAt) period = { endsAt: now + floodLimit.periodMs, characters: 0 };
    period.characters += chunk.length;
    if (period.characters > floodLimit.characters) {
      stream.pause();
      setTimeout(() => stream.resume(), period.endsAt - now);
    }
    const text = stripper.write(chunk);
    if (text) onText(text);
  });
}

/** Finds the local addresses in each piece of a stream, also one that two pieces share. */
export function createAddressFinder(): (text: string) => string[] {
  // Something must follow the port, or the next piece could bring more of its digits.
  const localAddress = /https?:\/\/(?:localhost|127\.0\.0\.1|\[::1\]):\d+(?:\/|(?=\D))/g;
  let unfinishedWord = "";
  return (text) => {
    const searched = unfinishedWord + text;
    const found = [...searched.matchAll(localAddress)];
    const end = found.reduce((_, { 0: address, index }) => index + address.length, 0);
    unfinishedWord = /\S*$/.exec(searched.slice(end).slice(-32))?.[0] ?? "";
    return found.map(([address]) => address);
  };
}

/** Leaves out those whose folder the system does not tell. */
async function listServers(port: number) {
  const listeners = (await listListeners()).filter((listener) => listener.port === port);
  const servers = await describeProcesses(listeners.map(({ pid }) => pid));
  return servers.flatMap(({ folder, startedAt }) => (folder ? { folder, startedAt } : []));
}

const backEnd = /\b(api|backend|server)\b/i;

/** How much a part of a workspace shows of the app, by its folder. */
const weightOf = (folder: string) => (isSidePart(folder) ? 0 : backEnd.test(folder) ? 1 : 2);

/**
 * Of the pages of several parts, the same one is shown at each start, whichever is ready first: rather that of the app
 * than of its documentation, or of a server that may have an older build, and else by the alphabet, `web` or `site`
 * rather than `admin`.
 */
async function isOfLesserPart(port: number, shown: string, appPath: string): Promise<boolean> {
  const ports = [port, Number(URL.parse(shown)?.port)];
  const root = realpathSync(appPath);
  const [own, other] = (await Promise.all(ports.map(listServers))).map(
    ([server]) => server && relative(root, server.folder),
  );
  if (own === undefined) return false;
  if (other === undefined) return isSidePart(own);
  const difference = weightOf(own) - weightOf(other);
  if (difference !== 0) return difference < 0;
  return own < other && !isWithin(join(root, own), join(root, other));
}

/** A server may have a second page for its own settings, as Browsersync does, and names that last. */
async function isOfSameServer(port: number, shown: string): Promise<boolean> {
  const listeners = await listListeners();
  const pidOf = (wanted: number) => listeners.find((listener) => listener.port === wanted)?.pid;
  const pid = pidOf(port);
  return pid !== undefined && pid === pidOf(Number(URL.parse(shown)?.port));
}

/** The folder of the project whose server had a port before this run. Docker, say, runs in none. */
async function findTaker(port: number, run: LocalRun): Promise<string | undefined> {
  const holder = await findHolder(port);
  if (holder) return holder.appId === run.appId ? undefined : folderOfApp(holder.appId);
  const taker = (await listServers(port)).find(
    ({ folder, startedAt }) =>
      startedAt < run.startedAt && existsSync(join(folder, "package.json")),
  );
  return taker?.folder;
}

function isSameProject(...folders: [string, string]): boolean {
  const [one, other] = folders.map((folder) => realpathSync(folder)) as [string, string];
  return isWithin(one, other) || isWithin(other, one);
}

/** Points the proxy at the addresses that the server prints. */
function createAddressFollower(run: LocalRun, { appId, appPath, previewUrl }: AppStart) {
  let ownAddress: string | undefined;
  const foreignAddresses = new Set<string>();
  const compared = new Set<string>();

  /** An app may just as well print the address of a service that it calls. */
  const isForeign = async (address: string, port: number) => {
    const isOwnPort = port === getAppPort(appId);
    if (run.mode !== "host" || (isOwnPort && !run.lacksOwnPort)) return false;
    if (run.proxy?.originalUrl === address) return false;
    if (foreignAddresses.has(address)) return true;
    const ports = await listPorts(run);
    // A server that can't listen there may still say that it does.
    if (isOwnPort) return !ports.includes(port);
    if (ports.length === 0) {
      const taker = await findTaker(port, run);
      // Where another port has not helped, the project may show the page of its server in a terminal.
      return taker !== undefined && !(run.hasOtherPort && isSameProject(taker, appPath));
    }
    if (!ports.includes(port)) foreignAddresses.add(address);
    return foreignAddresses.has(address);
  };
  /** Once the server has named the port that we gave it, other addresses are just its log. */
  const isLogged = (address: string) => ownAddress !== undefined && ownAddress !== address;

  const follow = async (address: string) => {
    const port = Number(URL.parse(address)?.port);
    // Before the ports are looked up: a server may log an address with each request.
    if (isLogged(address) || (await isForeign(address, port))) return;
    if (port === getAppPort(appId)) ownAddress ??= address;
    // The app, and whatever it has registered elsewhere, knows itself by this name.
    const name = run.address ? address.replace(`//${run.address}:`, "//localhost:") : address;
    const url = previewUrl ?? name;
    const shown = run.proxy?.originalUrl;
    // Each announcement loads the page anew, and a server may print this address with every request.
    if (run.proxy?.url && shown === url) return;
    if (shown && shown !== url && address !== ownAddress) {
      // Only once, since the server may log this very request, too.
      if (compared.has(url)) return;
      compared.add(url);
      // An app with an API may print the address of that last, and a workspace that of its documentation.
      const advantage = (await rankOf(shown)) - (await rankOf(url));
      if (advantage > 0) return;
      if (
        advantage === 0 &&
        ((await isOfSameServer(port, shown)) || (await isOfLesserPart(port, shown, appPath)))
      )
        return;
    }
    await ensurePreviewProxy(run, url);
  };
  let last = Promise.resolve();
  return (address: string) => {
    last = last
      .then(() => follow(address))
      .catch((error: unknown) => log.error(`Failed to start proxy for app ${appId}:`, error));
  };
}
