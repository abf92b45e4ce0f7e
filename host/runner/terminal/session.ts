/*
 * Buffers what a shell prints and sends it to the attached windows in batches marked with offsets.
 * Each piece goes both to the scrollback, which a joining window is given, and to the pending
 * text, which a short timer flushes. Every subscriber has its own next offset, so text that it got
 * in a replay is left out of later batches. An exit flushes first and then marks the session as
 * ended, after which it can still be read but not written to, until it is disposed of.
 */
import { randomUUID } from "node:crypto";
import {
  type terminalContracts,
  terminalDataChannelPrefix,
  type TerminalDataEvent,
  terminalExitChannelPrefix,
  type TerminalOpenResult,
} from "#bridge/contracts/terminal.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import type { ContractOutput } from "#bridge/shared/contract.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import { killPtyProcess, type Pty } from "../processes/pty.ts";
import { Scrollback } from "./scrollback.ts";

const log = createLogger("pty_session_manager");

/**
 * Pieces that arrive within these 8 ms go out as one event.
 */
const flushDelayMs = 8;

/** A shell that prints more than this for one flush waits for the next. */
const maxPendingLength = 64 * 1024;

/** How long a shell that has exited stays readable while no window shows it. */
const reapDelayMs = 10 * 60_000;

/** Long enough for a program to see the size in between. */
const redrawDelayMs = 100;

type Exit = NonNullable<TerminalOpenResult["exited"]>;

export interface SessionDetails {
  appId: number;
  appName: string;
  shell: string;
  cwd: string;
}

interface Size {
  cols: number;
  rows: number;
}

/**
 * With `mustRedraw`, an unchanged size still leads to a change that programs can notice.
 */
export interface Resize extends Size {
  mustRedraw?: boolean | undefined;
}

interface Subscriber {
  window: WindowEndpoint;
  /** The first offset that the window has not been given. */
  nextOutputOffset: number;
  /** How many opens of the window have not been closed. */
  attachmentCount: number;
  stopListening(): void;
}

export const notRunning = () =>
  new VelkrinStudioError("Terminal session is not running", ErrorKind.Precondition);

/** One shell and the windows that show it. Offsets count the UTF-16 units of all its output. */
export class PtySession {
  readonly sessionId = randomUUID();
  readonly details: SessionDetails;
  lastUsedAt = performance.now();
  readonly #pty: Pty;
  readonly #subscriptions: { dispose(): void }[];
  readonly #onAbandoned: () => void;
  /** By the window's id. */
  readonly #subscribers = new Map<number, Subscriber>();
  readonly #scrollback = new Scrollback();
  #size: Size;
  /**
   * The last part of the output, not yet flushed. It ends at `#outputEndOffset`, so it begins at
   * that offset less its own length.
   */
  #pendingOutput = "";
  #outputEndOffset = 0;
  /**
   * Null as long as the shell runs. Writes, resizes and the reaping depend on it.
   */
  #exited: Exit | null = null;
  #flushTimer: NodeJS.Timeout | undefined;
  #reapTimer: NodeJS.Timeout | undefined;
  #redrawTimer: NodeJS.Timeout | undefined;

  /** `onAbandoned` is called when the shell has exited and nobody has looked for a while. */
  constructor(details: SessionDetails, pty: Pty, size: Size, onAbandoned: () => void) {
    this.details = details;
    this.#size = size;
    this.#pty = pty;
    this.#onAbandoned = onAbandoned;
    // Kept so that they can be dropped at the first exit. Otherwise the kill in `dispose` could
    // report a second exit.
    this.#subscriptions = [
      pty.onData((piece) => this.#receive(piece)),
      pty.onExit(({ exitCode, signal }) => {
        // A signal of 0 becomes null, which stands for no signal.
        this.#markExited({ exitCode, signal: signal || null }, { notify: true });
        this.#scheduleReap();
      }),
    ];
  }

  get isLive(): boolean {
    return this.#exited === null;
  }

  /** From now on the window receives the output. */
  attach(window: WindowEndpoint): Omit<TerminalOpenResult, "created"> {
    this.lastUsedAt = performance.now();
    // A window that opens the terminal twice is counted twice and must close it twice before it
    // stops receiving.
    const known = this.#subscribers.get(window.id);
    if (known) known.attachmentCount++;
    else
      this.#subscribers.set(window.id, {
        window,
        nextOutputOffset: this.#outputEndOffset,
        attachmentCount: 1,
        stopListening: window.on("document-ended", () => this.#forget(window.id)),
      });
    const { appName, shell, cwd } = this.details;
    const scrollback = this.#scrollback.toString();
    const exited = this.#exited && { exited: this.#exited };
    // Spreading null adds nothing, so `exited` is absent while the shell runs. Output that is
    // still pending is already in this scrollback, which is why a new subscriber starts at the end
    // offset.
    return { sessionId: this.sessionId, appName, shell, cwd, scrollback, ...exited };
  }

  /** The shell runs on. */
  detach(window: WindowEndpoint): void {
    const subscriber = this.#subscribers.get(window.id);
    if (subscriber && --subscriber.attachmentCount === 0) this.#forget(window.id);
    // Each close after the exit starts the waiting time afresh, even if other windows remain.
    if (this.#exited) this.#scheduleReap();
  }

  isAttached(window: WindowEndpoint): boolean {
    return this.#subscribers.has(window.id);
  }

  write(data: string): void {
    if (this.#exited) throw notRunning();
    this.lastUsedAt = performance.now();
    this.#pty.write(data);
  }

  resize({ cols, rows, mustRedraw }: Resize): void {
    if (this.#exited) return;
    this.lastUsedAt = performance.now();
    // A newer size cancels the second half of an earlier redraw, which would otherwise put the old
    // size back.
    clearTimeout(this.#redrawTimer);
    const isSame = cols === this.#size.cols && rows === this.#size.rows;
    // Holds the size asked for, even during a redraw, so `serialize` does not report the size in
    // between.
    this.#size = { cols, rows };
    if (mustRedraw && isSame) {
      // Programs draw anew only when their size has changed.
      this.#pty.resize(cols, rows === 1 ? 2 : rows - 1);
      // Comes back without `mustRedraw` and so takes the plain branch. For 20 rows the shell sees
      // 19 and then 20; for a single row it sees 2 and then 1, never 0.
      this.#redrawTimer = setTimeout(() => this.resize({ cols, rows }), redrawDelayMs);
    } else this.#pty.resize(cols, rows);
  }

  /** What this returns is never sent to the window again, even if it is still pending. */
  serialize(window: WindowEndpoint): ContractOutput<typeof terminalContracts.serialize> {
    const subscriber = this.#subscribers.get(window.id);
    if (subscriber) subscriber.nextOutputOffset = this.#outputEndOffset;
    const scrollback = this.#scrollback.toString();
    return { scrollback, scrollbackEndOffset: this.#outputEndOffset, ...this.#size };
  }

  /**
   * The order matters: the last output and the exit event need the subscribers, so these are
   * forgotten afterwards, and the process is killed last. A shell that had already exited is not
   * killed.
   */
  dispose(options: { notify: boolean }): void {
    clearTimeout(this.#reapTimer);
    const wasLive = this.isLive;
    if (wasLive) this.#markExited({ exitCode: null, signal: null }, options);
    for (const windowId of this.#subscribers.keys()) this.#forget(windowId);
    if (!wasLive) return;
    try {
      killPtyProcess(this.#pty);
    } catch (error) {
      log.warn("Failed to terminate PTY:", error);
    }
  }

  #receive(piece: string): void {
    this.#scrollback.append(piece);
    this.#outputEndOffset += piece.length;
    this.#pendingOutput += piece;
    // The pause lasts until the next flush, which keeps the pending text from growing without end
    // when a program floods the terminal.
    if (this.#pendingOutput.length > maxPendingLength) this.#pty.pause();
    // A timer that is already running is left alone. If each piece restarted it, steady output
    // would put the flush off again and again.
    this.#flushTimer ??= setTimeout(() => this.#flushOutput(), flushDelayMs);
  }

  #flushOutput(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    const [text, endOffset, { sessionId }] = [this.#pendingOutput, this.#outputEndOffset, this];
    this.#pendingOutput = "";
    // The same limit as in `#receive`: pending text only grows between flushes, so a length above
    // it means that the shell was paused.
    if (text.length > maxPendingLength) this.#pty.resume();
    for (const subscriber of this.#liveSubscribers()) {
      // If 30 units are pending and end at 100, they begin at 70. A window whose next offset is 90
      // gets a start of 90 and the last 10 units; one at 70 gets them all.
      const startOffset = Math.max(subscriber.nextOutputOffset, endOffset - text.length);
      subscriber.nextOutputOffset = endOffset;
      // Needed for more than thrift: a difference of 0 would make the `slice` below return the
      // whole text.
      if (startOffset === endOffset) continue;
      const chunk = text.slice(startOffset - endOffset);
      const event: TerminalDataEvent = { sessionId, chunk, startOffset, endOffset };
      safeSend(subscriber.window, terminalDataChannelPrefix + sessionId, event);
    }
  }

  #markExited(exit: Exit, { notify }: { notify: boolean }): void {
    // Sends what is pending while the windows still listen, so the exit event comes after the last
    // output.
    this.#flushOutput();
    this.#exited = exit;
    for (const subscription of this.#subscriptions) subscription.dispose();
    const { sessionId } = this;
    for (const { window } of notify ? this.#liveSubscribers() : [])
      safeSend(window, terminalExitChannelPrefix + sessionId, { sessionId, ...exit });
  }

  #scheduleReap(): void {
    clearTimeout(this.#reapTimer);
    this.#reapTimer = setTimeout(() => {
      // While a window still shows the session, this waits another full period instead of ending
      // it. The timer is unreferenced and does not keep the process running.
      if (this.#liveSubscribers().length > 0) this.#scheduleReap();
      else this.#onAbandoned();
    }, reapDelayMs).unref();
  }

  /**
   * Also removes the listener on the window, which would otherwise outlive the subscription. An
   * unknown id does nothing.
   */
  #forget(windowId: number): void {
    this.#subscribers.get(windowId)?.stopListening();
    this.#subscribers.delete(windowId);
  }

  #liveSubscribers(): Subscriber[] {
    // Windows that are destroyed are dropped here, before anything is sent or counted. A Map
    // allows deletion while it is iterated.
    for (const [id, { window }] of this.#subscribers) if (window.isDestroyed()) this.#forget(id);
    return [...this.#subscribers.values()];
  }
}
