import { setTimeout as wait } from "node:timers/promises";
import { waitingForPage } from "#bridge/shared/machines/app-run.ts";
import { killProcessTree, listProcessTree } from "#host/base/processes.ts";
import { listListeners } from "./listeners.ts";
import { getAppPort } from "./ports.ts";
import { ensurePreviewProxy } from "./preview-proxy.ts";
import { isCurrentRun, type LocalRun } from "./running-apps.ts";

const pollMs = 2_000;
/** For an app that may never have a page. */
const laterPollMs = 15_000;
const requestTimeoutMs = 2_000;

/** Servers that print their address do so within this time. */
const pollsBeforeNotice = 5;

/** An API is often up before the page that belongs to it, and would keep the preview. */
const pollsBeforeApi = 4;

/**
 * Shows the page of a server that does not print its address, once it accepts connections. Ends the
 * processes of one that `hasFailed`: a program that starts it again when a file changes would wait on.
 */
export async function followListeners(run: LocalRun, hasFailed: () => boolean): Promise<void> {
  const pause = (polls: number) =>
    wait(polls < pollsBeforeNotice ? pollMs : laterPollMs, undefined, { ref: false });
  for (let polls = 0; ; await pause(polls)) {
    if (run.proxy || run.isStopping || !isCurrentRun(run)) return;
    if (!run.isInstalled) continue;
    const port = polls > 0 ? await findPage(run, polls >= pollsBeforeApi) : undefined;
    if (port !== undefined && !run.proxy) {
      await ensurePreviewProxy(run, urlOf(port));
      return;
    }
    polls++;
    if (polls < pollsBeforeNotice) continue;
    if (hasFailed()) {
      await killProcessTree(run.process);
      return;
    }
    if (polls === pollsBeforeNotice) run.output.send({ type: "info", message: waitingForPage });
  }
}

/** The ports on which the processes of the app accept connections. */
export async function listPorts(run: LocalRun): Promise<number[]> {
  const [pids, listeners] = await Promise.all([listProcessTree(run.process), listListeners()]);
  const ports = listeners.filter(({ pid }) => pids.includes(pid)).map(({ port }) => port);
  return [...new Set(ports)];
}

/** Prefers a page to an API, and never takes a debugger's port. */
async function findPage(run: LocalRun, orApi: boolean): Promise<number | undefined> {
  const ownPort = getAppPort(run.appId);
  const ports = await listPorts(run);
  const found = await Promise.all(
    ports.map(async (port) => ({ port, rank: await rankOf(urlOf(port)) })),
  );
  const [best] = found
    .filter(({ rank }) => rank > 0 && (orApi || (rank !== ranks.api && rank !== ranks.slow)))
    .toSorted((a, b) => b.rank - a.rank || Number(b.port === ownPort) - Number(a.port === ownPort));
  return best?.port;
}

const urlOf = (port: number) => `http://localhost:${port}/`;

/**
 * The higher one is shown. Many an API greets with a word or two where a page would be, and others have a page
 * that tells of themselves. That of an app has scripts from its own server.
 */
const ranks = { api: 1, greeting: 2, document: 3, slow: 4, page: 5 };

const isDocument = /<(?:!doctype|html|head|body|script)\b/i;
const hasOwnScript = /["']\/(?!\/)[^"'\s]*(?:\.[cm]?[jt]sx?\b|@vite\/client)/;
/** As Angular and webpack name them. The pages of APIs load theirs without these attributes. */
const hasBundle =
  /<script(?=[^>]*\s(?:defer|type="?module))[^>]*\ssrc=["']?(?!["']|[a-z]+:|\/\/)[^\s>]*\.m?js/i;

/** One of `ranks`, or 0 for nothing to show. An API may lead to its documentation, and an app to any of its pages. */
export async function rankOf(url: string, redirects = 5): Promise<number> {
  try {
    const { status, headers, body } = await fetch(url, {
      headers: { accept: "text/html" },
      redirect: "manual",
      signal: AbortSignal.timeout(requestTimeoutMs),
    });
    const reader = body?.getReader();
    const text = new TextDecoder().decode((await reader?.read())?.value);
    await reader?.cancel();
    // So answer ports for WebSockets alone, as those of a debugger and of Vite's updates.
    if (status === 400 || status === 426) return 0;
    if (status >= 300 && status < 400) {
      const next = URL.parse(headers.get("location") ?? "", url);
      const isOwn = next?.origin === new URL(url).origin;
      return isOwn && redirects > 0 ? await rankOf(next.href, redirects - 1) : ranks.page;
    }
    if (status >= 400 || !/html/.test(headers.get("content-type") ?? "")) return ranks.api;
    if (hasOwnScript.test(text) || hasBundle.test(text)) return ranks.page;
    return isDocument.test(text) ? ranks.document : ranks.greeting;
  } catch (error) {
    // A server may compile its page for the first request.
    return error instanceof DOMException && error.name === "TimeoutError" ? ranks.slow : 0;
  }
}
