import { join, relative } from "node:path";
import { setTimeout } from "node:timers/promises";
import { stripVTControlCharacters } from "node:util";
import { z } from "zod";
import type { AppLogEntry } from "#bridge/contracts/misc.ts";
import { clamp } from "#bridge/shared/clamp.ts";
import { timeOf } from "#bridge/shared/preview-proxy.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { getAppLogs } from "#host/runner/servers/app-logs.ts";
import { readPrintedMask } from "#host/apps/env-file.ts";
import { findMaskedBytes } from "#host/apps/files/bounded-reader.ts";
import { openFileWithinRoot, readBytes } from "#host/base/project-folder.ts";
import { isStartMessage } from "#host/runner/app-run/command-runner.ts";
import { isInPreview } from "#host/runner/servers/idle-collection.ts";
import { isMoved } from "#host/runner/servers/preview-proxy.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import { servesCode } from "#host/runner/servers/serves-code.ts";
import { appRuntimeService } from "#host/runner/servers/runtime-service.ts";
import { isExitMessage } from "#host/runner/servers/stop.ts";
import { fitLastLines } from "#bridge/shared/fit-lines.ts";
import { markOutsideText, outsideMarkLength } from "#bridge/shared/outside-text.ts";
import { defineTool, everyAgent } from "../../tool-set/tool.ts";

/** Far more than the most lines that can be asked for. */
const tailBytes = 1024 * 1024;

export const readLogsTool = defineTool({
  name: "read_logs",
  effect: "reads",
  isEssential: true,
  needsCode: true,
  offeredTo: everyAgent,
  summary: "Read the app's recent runtime logs.",
  description:
    "Read what the app's server and page have printed since the page was last loaded, with errors.",
  input: z.object({
    lines: z
      .number()
      .describe("This many last lines, also from before the page was last loaded.")
      .optional(),
  }),
  failure: () => "Error reading logs",
  async run({ lines }, { appId, inFolder, maxLength, abortSignal }) {
    await waitForStart(appId, abortSignal);
    if (runningApps.has(appId)) await waitForQuiet(appId, abortSignal);
    const address = describeAddress(appId);
    const hasPrinted = getAppLogs(appId).length > 0;
    const log = hasPrinted
      ? await inFolder((folder) => formatConsole(appId, folder, lines !== undefined))
      : await inFolder(readFirstLogFile);
    if (log === undefined) return `${address}No recent runtime logs found.`;
    if (log === "") return `${address}Nothing was printed, and no error.`;
    const mask = await inFolder(readPrintedMask);
    const all = mask(log).trimEnd().split(/\r?\n/);
    const wanted = all.slice(-clamp(lines ?? 100, 10, 500));
    const text = fitLastLines(
      wanted,
      maxLength - outsideMarkLength,
      (count) => `[${count} earlier lines left out.]`,
    );
    return address + markOutsideText(text, "the app's log");
  },
});

/** Of what an app's open pages have asked, and what they wait for; undefined if no window shows them. */
const codeLoadsOf = (appId: number) =>
  isInPreview(appId) ? runningApps.get(appId)?.proxy?.codeLoads : undefined;

/** Until its server runs and its page loads, an app has shown nothing of the edits. */
async function waitForStart(appId: number, signal: AbortSignal | undefined): Promise<void> {
  const isStarting = () => appRuntimeService.isStarting(appId);
  if (!isStarting()) return;
  const waitWhile = async (isTrue: () => boolean, seconds: number) => {
    for (let second = 0; second < seconds && isTrue(); second++)
      await setTimeout(1000, undefined, signal && { signal });
  };
  await waitWhile(isStarting, 60);
  await waitWhile(() => codeLoadsOf(appId)?.[1] === 0, 10);
}

/** A page that can't take an update waits for a second before it loads anew. */
const quietMs = 1_500;
/** Some apps never cease to print. */
const printingMs = 5_000;
const loadingMs = 30_000;

/** The server and the page take a moment to follow an edit, and until then they show its errors. */
async function waitForQuiet(appId: number, signal: AbortSignal | undefined): Promise<void> {
  const begunAt = performance.now();
  const printed = () => getAppLogs(appId).at(-1);
  let quietSince = begunAt;
  let [lastPrinted, lastAsked] = [printed(), codeLoadsOf(appId)?.[1]];
  for (let now = begunAt; now - quietSince < quietMs && now - begunAt < loadingMs;) {
    await setTimeout(100, undefined, signal && { signal });
    now = performance.now();
    const [pending = 0, asked] = codeLoadsOf(appId) ?? [];
    const hasPrinted = printed() !== lastPrinted && now - begunAt < printingMs;
    if (hasPrinted || asked !== lastAsked || pending > 0) quietSince = now;
    [lastPrinted, lastAsked] = [printed(), asked];
  }
}

/** For a model that looks for the user's entries. */
const movedLine =
  "Another program has the preview's usual address. What was entered in the app is there again once that program has ended and the app is restarted.\n";

function describeAddress(appId: number): string {
  if (appRuntimeService.isStarting(appId)) return "The app is still starting.\n";
  const run = runningApps.get(appId);
  if (!run) return "The app is not running.\n";
  // A sandbox itself answers only to the proxy.
  const url = run?.mode === "cloud" ? run.proxy?.url : run?.proxy?.originalUrl;
  if (!url) return "";
  const unseen = "No preview has its page open, so errors in the page would not show here.\n";
  return `The app runs at ${url}\n${isMoved(run) ? movedLine : ""}${isInPreview(appId) ? "" : unseen}`;
}

const pageLoad = /\[vite\] connecting/;
/** The command that a package manager runs after it has installed everything. */
const serverCommand = /^(> |\$ ).*\b(dev|start|serve|preview|vite|next)\b/;
/** Lines that our page scripts, the preview's proxy and the bundler's client log, not the app. */
const ownLine =
  /^(\[[A-Z]+\] )?(\[?velkrin-?studio|\[vite\] (?:connect|hot updated)|Download the React DevTools)|^$/i;

/** Frames of the bundler and of packages, and fields without a value, which say nothing of the app. */
const emptyLine = /^\s+(?:at (?:.*node_modules|async Promise)|\w+: undefined,?$)/;
/** Without the proxy's word: the server prints a page's errors while the page's first line is on its way. */
const loadMargin = 5000;

/** What the app's server and its page have printed since the last start, without the install. */
async function formatConsole(appId: number, folder: string, isWhole: boolean): Promise<string> {
  const all = getAppLogs(appId);
  // While the app runs, an exit was that of the server before.
  const isRunning = runningApps.has(appId);
  const started = all.slice(
    all.findLastIndex(
      ({ message }) => isStartMessage(message) || (isRunning && isExitMessage(message)),
    ) + 1,
  );
  // What failed before has often been mended by now.
  const connectedAt = started.findLast(({ message }) => pageLoad.test(message))?.timestamp ?? 0;
  const asked = runningApps.get(appId)?.proxy?.codeLoads?.[2];
  const askedAt = asked ? Math.min(connectedAt, timeOf(asked, Date.now())) : undefined;
  const since = {
    client: askedAt ?? connectedAt,
    server: askedAt ?? connectedAt - loadMargin,
  };
  const entries = isWhole
    ? started
    : started.filter(
        ({ type, timestamp }) => timestamp >= since[type === "client" ? type : "server"],
      );
  const blocks = toBlocks(entries);
  const served = blocks.findLastIndex(
    ({ type, lines }) => type === "server" && serverCommand.test(lines[0] ?? ""),
  );
  const printed = blocks.filter(
    ({ type, lines }, index) =>
      (type !== "server" || index > served) && !ownLine.test(lines[0] ?? ""),
  );
  const told = withoutRepeated(printed);
  // Another file may have mended the one that an error names, so only the server knows.
  const isMended = async (block: Block) => {
    const same = printed.filter((one) => errorOf(block) !== "" && errorOf(one) === errorOf(block));
    const file = same.flatMap((one) => fileOf(one, folder) ?? [])[0];
    return file !== undefined && (await servesCode(appId, file));
  };
  const mended = await Promise.all(told.map(async (block) => !isWhole && isMended(block)));
  return told
    .filter((_, index) => !mended[index])
    .flatMap(({ type, level, lines }) => lines.map((text) => `[${type}] [${level}] ${text}`))
    .join("\n");
}

/** A line, or an error with its place, which is indented below it. */
interface Block extends Pick<AppLogEntry, "type" | "level"> {
  lines: string[];
}

function toBlocks(entries: readonly AppLogEntry[]): Block[] {
  const blocks: Block[] = [];
  for (const { type, level, message } of entries)
    for (const [index, line] of stripVTControlCharacters(message)
      .trimEnd()
      .split(/\r?\n/)
      .entries()) {
      if (line.trim() === "" || emptyLine.test(line)) continue;
      const last = blocks.at(-1);
      const isMore = type === "client" ? index > 0 : /^(?:\s|Caused by:)/.test(line);
      if (isMore && level === "error" && last?.type === type && last.level === level)
        last.lines.push(line);
      else blocks.push({ type, level, lines: [line] });
    }
  return blocks;
}

/** Before "[vite]" stands the time as the user's country writes it. */
const whoSaysSo =
  /^[^[]*\[vite\]|^\d+:\d\d:\d\d(?: [AP]M)?|\[vite\]|\((?:client|ssr)\)|(?:Pre-transform|Internal server) error:|Build error report:|\[plugin:[^\]]*\]| from file .*/g;

/** A bundler prints an error for each page and module that asks, and the page reports it again. */
const errorOf = ({ level, lines: [first = ""] }: Block) =>
  level === "error" ? first.replaceAll(whoSaysSo, "").trim() : "";

function withoutRepeated(blocks: readonly Block[]): Block[] {
  const last = new Map(blocks.map((block) => [errorOf(block), block]));
  return blocks.filter((block) => errorOf(block) === "" || last.get(errorOf(block)) === block);
}

/** As bundlers, their compilers and our preview name it. */
const fileOfError = /(?:^\s+File: | from file |,-\[)((?:\/|\w:).+?)(?::\d+)*\]?$/;

/** The file that an error names, if it does. */
function fileOf({ lines }: Block, folder: string): string | undefined {
  const paths = lines.flatMap((line) => {
    const file = fileOfError.exec(line)?.[1];
    if (file) return isWithin(folder, file) ? relative(folder, file).replaceAll("\\", "/") : [];
    return /\[vite\] Failed to reload \/(\S+)\./.exec(line)?.[1] ?? [];
  });
  return paths[0];
}

async function readFirstLogFile(rootPath: string): Promise<string | undefined> {
  for (const path of [".velkrinStudio/logs/app.log", "logs/main.log"]) {
    const file = { rootPath, filePath: join(rootPath, path), displayPath: path };
    const opened = await openFileWithinRoot(file).catch(() => null);
    if (!opened) continue;
    const { handle, size } = opened;
    try {
      const masked = await findMaskedBytes(file, opened);
      const start = Math.max(0, size - tailBytes);
      return String(masked ?? (await readBytes(handle, start, tailBytes)));
    } finally {
      await handle.close();
    }
  }
  return undefined;
}
