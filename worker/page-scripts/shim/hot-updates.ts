import { ownRequest } from "#bridge/shared/preview-page/own-request.ts";
import { postToPanel } from "../panel.ts";
import { overlayTag } from "./error-overlay.ts";
import { whenStored } from "./kept-stores.ts";
import { keepLeft } from "./look.ts";
import { keepFieldsOfUpdate } from "./typed-fields.ts";

/** The server's word on a module may come after that of Vite's client. */
const serverDelayMs = 1_000;

/** After this, the last edit of several has come. */
const nextEditMs = 1_000;

/** Next's server does not send what changes in the first moments of a connection. */
const connectMs = 1_000;

/** What other clients leave in the page: those of webpack and Turbopack, and any that updates React. */
const otherClients = /^(?:webpackHotUpdate|TURBOPACK_CHUNK_UPDATE_LISTENERS|\$RefreshReg\$)/;

let isOfVite = false;
export const isPageOfVite = (): boolean => isOfVite;
let hasFailed = false;
let checked = Promise.resolve();

/**
 * What an error has left behind may outlast an update, so the next one loads the page anew: the panel
 * sees to that, or the page itself if the next one has been sent already.
 */
export function noteFailure(): void {
  hasFailed = true;
  postToPanel({ type: "morvint-page-needs-reload" });
}

/**
 * Vite's client brings updates into the page as it is, so that it keeps its state. How that went it
 * tells only the console.
 */
export function reportHotUpdates(): void {
  // The browser would forget all that a page loads after its first 250 files.
  performance.setResourceTimingBufferSize(100_000);
  const tellTakesUpdates = () =>
    setTimeout(() => hasFailed || postToPanel({ type: "morvint-page-takes-updates" }), connectMs);
  void whenLoaded().then(() => {
    const hasClient = Object.keys(window).some((name) => otherClients.test(name));
    if (hasClient && !isOfVite) tellTakesUpdates();
  });
  for (const level of ["debug", "log", "error"] as const) {
    const original = console[level].bind(console);
    console[level] = (...args: unknown[]) => {
      if (typeof args[0] === "string" && /^\[(?:vite|hmr)\]/.test(args[0]))
        follow(args.filter((arg) => typeof arg === "string").join(" "));
      // Next's client, which does not wait for the rest of the page. Nor does the user.
      if (args[0] === "[HMR] connected") tellTakesUpdates();
      original(...args);
    };
  }
}

function follow(line: string): void {
  isOfVite = true;
  const isConnected = line.startsWith("[vite] connected.");
  const isUpdated = /^\[vite\] (?:css )?hot updated:/.test(line);
  if (isUpdated) keepLeft();
  if (isUpdated && keepFieldsOfUpdate()) noteFailure();
  if (isConnected) checked = whenLoaded().then(checkModules).catch(noteFailure);
  if (isUpdated) checked = checked.then(checkUpdates).catch(noteFailure);
  if (isConnected || isUpdated) {
    void checked.then(async () => {
      if (hasOverlay() || (await lacksModule())) return;
      if (!hasFailed) postToPanel({ type: "morvint-page-takes-updates" });
      else if (!isConnected) location.reload();
    });
  } else if (line.includes("Failed to reload")) {
    if (lacksNewModule()) noteFailure();
    // A module that throws takes no further update. One that does not compile takes its repair.
    if (failedModules().length === 0) setTimeout(() => location.reload(), nextEditMs);
  } else if (line.startsWith("[vite] invalidate")) {
    // Those that import this module load anew in its place. The server forgets them if the module
    // takes no updates any more.
    const refusedAt = performance.now();
    setTimeout(() => hasLoadedModule(refusedAt) || location.reload(), serverDelayMs);
  }
}

/** The report of an error fetches the module in which it arose, which loads nothing. */
const hasLoadedModule = (since: number) =>
  (performance.getEntriesByType("resource") as PerformanceResourceTiming[]).some(
    ({ name, startTime, initiatorType }) =>
      startTime > since && initiatorType !== "fetch" && /(?<!\.css)\?t=\d+$/.test(name),
  );

const hasOverlay = () => document.querySelector(overlayTag) !== null;

/** Before that, there are modules that have not run, and Vite's client updates none of these. */
const whenLoaded = () =>
  new Promise<unknown>((resolve) => {
    if (document.readyState === "complete") resolve(undefined);
    else window.addEventListener("load", resolve, { once: true });
  });

/** Nobody tells a page of what has changed while it still loaded. */
async function checkModules(): Promise<void> {
  await Promise.all(
    loadedModules().map(async (url) => {
      const [used, latest] = [await fetchModule(url), await fetchModule(url, "no-cache")];
      if (used.headers.get("etag") !== latest.headers.get("etag")) noteFailure();
    }),
  );
}

const checkedUpdates = new Set<string>();

/**
 * With React, a module imports itself. If its file changes again while the server still prepares the
 * text, that import names the newer text. So the older one runs last, and the page would stay with it,
 * unless another text follows: an agent often makes several edits within a second. Some edits are also
 * noticed twice, and then both texts are the same.
 */
async function checkUpdates(): Promise<void> {
  const updates = compiledModules().filter(
    (url) => /(?<!\.css)\?t=\d+$/.test(url) && !checkedUpdates.has(url),
  );
  await Promise.all(
    updates.map(async (url) => {
      checkedUpdates.add(url);
      const text = await readModule(url);
      if (await changesEntries(url, text)) await whenStored().then(() => location.reload());
      const newest = await findImported(url, text);
      if (newest.text.replaceAll(times, "") === text.replaceAll(times, "")) return;
      await new Promise((resolve) => setTimeout(resolve, nextEditMs));
      const isReplaced = loadedModules().some(
        (other) => withoutTime(other) === withoutTime(url) && timeOf(other) > timeOf(newest.url),
      );
      if (!isReplaced) noteFailure();
    }),
  );
}

/** The newest text that has run before this one, which may import it by way of others. */
async function findImported(url: string, text: string): Promise<{ url: string; text: string }> {
  const itself = `"${withoutTime(url).slice(location.origin.length)}?t=`;
  const time = text.includes(itself) ? timeOf(text.slice(text.indexOf(itself))) : 0;
  if (time <= timeOf(url)) return { url, text };
  const newer = `${withoutTime(url)}?t=${time}`;
  return findImported(newer, await readModule(newer));
}

/** Also by the hook of new apps, or by the store of a library. */
const callsOfStorage = /(?:Storage(?:\.\w+)?|\bpersist)\(.*?\)/g;

/** A function that loads entries may convert them. Of a component, most changes have nothing to do with them. */
const usesOfStorage = (code: string) =>
  code.split(/\n(?=[^\s)\]}])/).flatMap((part) => {
    const calls = part.match(callsOfStorage) ?? [];
    return calls.length > 0 && !part.includes("jsx") ? part : calls;
  });

/**
 * What the user wants deleted or added, new code does where it loads his entries, and that is as the page starts.
 * Until then the page would show and save the former ones, and what he adds would go with them.
 */
async function changesEntries(url: string, text: string): Promise<boolean> {
  const loads = compiledModules().filter((one) => withoutTime(one) === withoutTime(url));
  const former = loads[loads.lastIndexOf(url) - 1];
  const [known, uses] = [
    usesOfStorage(former ? await readModule(former) : ""),
    usesOfStorage(text),
  ];
  return known.length > 0 && uses.join() !== known.join();
}

const times = /\?t=\d+/g;
const readModule = async (url: string) => (await fetchModule(url)).text();

const timeOf = (address: string) => Number(/\?t=(\d+)/.exec(address)?.[1]);

/** Whether the app's present code names it, such as a list that it stores. */
export async function isInCode(name: string): Promise<boolean> {
  const last = new Map(compiledModules().map((url) => [withoutTime(url), url]));
  // The server may just have ended, and the browser have forgotten a text.
  const texts = await Promise.all(Array.from(last.values(), readModule)).catch(() => [name]);
  return texts.some((text) => text.includes(name));
}

/** Those whose last text has not compiled. */
function failedModules(): string[] {
  const last = new Map(moduleLoads().map((load) => [withoutTime(load.name), load]));
  return [...last].filter(([, load]) => load.responseStatus === 500).map(([url]) => url);
}

/**
 * Whether the page still runs the former text of a module that does not compile. The update of another
 * one has removed the error; asked for the module, the server sends it again.
 */
async function lacksModule(): Promise<boolean> {
  const answers = await Promise.all(failedModules().map((url) => fetchModule(url, "no-cache")));
  return answers.some(({ status }) => status === 500);
}

/** Vite sends no update when a module compiles that has never done so before. */
function lacksNewModule(): boolean {
  const { failed = [], known = [] } = Object.groupBy(moduleLoads(), ({ responseStatus }) =>
    responseStatus === 500 ? "failed" : "known",
  );
  const knownNames = new Set(known.map(({ name }) => withoutTime(name)));
  return failed.some(({ name }) => !knownNames.has(withoutTime(name)));
}

const withoutTime = (url: string) => url.replace(/\?t=\d+$/, "");

/** The loads of the scripts that belong to the app itself. */
export const moduleLoads = () =>
  (performance.getEntriesByType("resource") as PerformanceResourceTiming[]).filter(
    ({ name, initiatorType }) =>
      initiatorType === "script" &&
      name.startsWith(`${location.origin}/`) &&
      !name.includes("/node_modules/"),
  );

const loadedModules = () => moduleLoads().map(({ name }) => name);
const compiledModules = () =>
  moduleLoads().flatMap(({ name, responseStatus }) => (responseStatus === 500 ? [] : name));

/** The browser's cache has a module as the page does. */
const fetchModule = (url: string, cache: RequestCache = "force-cache") =>
  fetch(url, { cache, ...ownRequest });
