/** What the host hands to the thread of a preview proxy. Nothing else ever goes that way. */
export interface ProxyWorkerData {
  /** The one server that requests go to; it may have a base path. */
  targetOrigin: string;
  /** Where that server listens, when its name could lead to another program as well. */
  targetAddress?: string | undefined;
  port: number;
  /** Tried next when `port` is taken, then the ports above it. */
  fallbackPortStart: number;
  maxPortAttempts: number;
  /** Set on every forwarded request, in place of the page's own. */
  fixedHeaders: Record<string, string>;
  /** Lets the recorder and sign-in scripts recognise messages of the preview panel. */
  authBootstrapToken: string;
  pageScriptsFolder: string;
  codeLoads: CodeLoads;
}

/**
 * Shared with the thread: how many files of code pages wait for, for how many they have asked, and when
 * a page was last asked for (`clockOf`).
 */
export type CodeLoads = Int32Array<SharedArrayBuffer>;

export const noCodeLoads = (): CodeLoads => new Int32Array(new SharedArrayBuffer(12));

const clockRound = 2 ** 31;
/** As much of a time as such a number holds. */
export const clockOf = (time: number): number => time % clockRound;
/** The last time at which the clock showed this. */
export const timeOf = (clock: number, now: number): number =>
  now - ((clockOf(now) - clock + clockRound) % clockRound);

/**
 * For the proxy and the app's server. All apps share the cookies of localhost, and those of a few sign-ins exceed the
 * usual 16 KB: every preview would stay blank. A browser keeps less than this.
 */
export const maxHeaderSize = 1024 * 1024;

/** The thread posts lines of text. The host acts on those that begin like this, and logs all. */
export const proxyStartedPrefix = "proxy-server-start url=";
export const proxyFailedPrefix = "proxy-server-error";
/** The user sees it, too. */
export const proxyWaitingLine =
  "Waiting for the preview's port, which a connection of another program still has. This takes up to a minute.";
