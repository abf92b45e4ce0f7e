/*
 * Keeps at most one shell session for each app in a map and passes the requests of windows on to
 * it. An open joins the app's present session or, once the shell has been looked up, spawns a new
 * one; later requests name a session id, which is looked up again each time. Writing, resizing,
 * serializing and killing are refused to a window that is not attached. Shells started elsewhere
 * are held in a second map, just so that they can be killed along with their app.
 */
import { statSync } from "node:fs";
import type { TerminalOpenResult } from "#bridge/contracts/terminal.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { folderForWork, loadApp } from "#host/apps/app-records.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import { killPtyProcess, type Pty, spawnPty } from "../processes/pty.ts";
import { notRunning, PtySession, type Resize } from "./session.ts";
import { findTerminalShell, type TerminalShell, terminalType } from "./shell.ts";

const maxLiveSessions = 5;

interface OpenRequest {
  appId: number;
  cols: number;
  rows: number;
  sender: WindowEndpoint;
}

/** The terminals of apps: one for each app at most, which outlives the windows that show it. */
class PtySessionManager {
  /** By the app's id, the oldest first. */
  readonly #sessions = new Map<number, PtySession>();
  /** Shells in the folders of apps that no window shows, with the app's id. */
  readonly #others = new Map<Pty, number>();

  async openSession(request: OpenRequest): Promise<TerminalOpenResult> {
    const { appId, sender } = request;
    // Gives undefined when the app has no session, so that the caller can go on to create one. A
    // session whose shell has exited is joined too, and its result then carries `exited`.
    const join = () => {
      const opened = this.#sessions.get(appId)?.attach(sender);
      return opened && { ...opened, created: false };
    };
    const joined = join();
    if (joined) return joined;
    const shell = await findTerminalShell();
    // Another window may have opened one meanwhile, or deleted the app.
    return join() ?? this.#createSession(request, shell);
  }

  /**
   * Needs no check of the window: an unknown id is ignored here, and detaching a window that is
   * not attached changes no count.
   */
  closeSession(sessionId: string, window: WindowEndpoint): void {
    this.#find(sessionId)?.detach(window);
  }

  write(sessionId: string, data: string, window: WindowEndpoint): void {
    const session = this.#findAuthorized(sessionId, window);
    if (!session) throw notRunning();
    session.write(data);
  }

  resize(sessionId: string, resize: Resize, window: WindowEndpoint): void {
    // Unlike a write, a resize for a session that is gone is dropped without an error.
    this.#findAuthorized(sessionId, window)?.resize(resize);
  }

  serialize(sessionId: string, window: WindowEndpoint) {
    const session = this.#findAuthorized(sessionId, window);
    if (!session) throw new VelkrinStudioError("Terminal session not found", ErrorKind.NotFound);
    return session.serialize(window);
  }

  killSession(sessionId: string, window: WindowEndpoint): void {
    const session = this.#findAuthorized(sessionId, window);
    if (session) this.#end(session.details.appId);
  }

  /** The shell, which somebody else has started, ends with the app and before its folder moves. */
  adopt(appId: number, pty: Pty): void {
    this.#others.set(pty, appId);
    // The entry goes when the shell exits by itself, so a later kill for the app does not reach a
    // process that has ended.
    pty.onExit(() => this.#others.delete(pty));
  }

  killForApp(appId: number): void {
    this.#end(appId);
    for (const [pty, owner] of this.#others) if (owner === appId) killPtyProcess(pty);
  }

  killAll(): void {
    // Without notice, windows get no exit event from this. The map is cleared afterwards in one
    // step.
    for (const session of this.#sessions.values()) session.dispose({ notify: false });
    this.#sessions.clear();
    for (const pty of this.#others.keys()) killPtyProcess(pty);
  }

  #end(appId: number): void {
    this.#sessions.get(appId)?.dispose({ notify: true });
    this.#sessions.delete(appId);
  }

  /**
   * Nothing in here awaits, so no other open can come between the last look for a session and the
   * `set` below. With an await in between, two windows could each spawn a shell for one app.
   */
  #createSession({ appId, cols, rows, sender }: OpenRequest, { shell, args, env }: TerminalShell) {
    const app = loadApp(appId);
    const cwd = folderForWork(app);
    if (!statSync(cwd, { throwIfNoEntry: false })?.isDirectory())
      throw new VelkrinStudioError(`App folder no longer exists at ${cwd}`, ErrorKind.Precondition);
    const pty = spawnPty(shell, args, { name: terminalType, cols, rows, cwd, env });
    // Runs after the spawn, so a missing folder or a spawn that throws costs no other app its
    // shell.
    const evicted = this.#evictLeastRecentlyUsedSession();
    const details = { appId, appName: app.name, shell, cwd };
    const session = new PtySession(details, pty, { cols, rows }, () => this.#end(appId));
    this.#sessions.set(appId, session);
    return { ...session.attach(sender), created: true, ...(evicted && { evicted }) };
  }

  #evictLeastRecentlyUsedSession(): TerminalOpenResult["evicted"] {
    // Sessions whose shell has exited neither count towards the limit nor get evicted.
    const live = [...this.#sessions.values()].filter(({ isLive }) => isLive);
    const [oldest] = live.toSorted((a, b) => a.lastUsedAt - b.lastUsedAt);
    // With four live sessions nothing is ended. With five, the one with the smallest `lastUsedAt`
    // goes, and the new session makes five again.
    if (!oldest || live.length < maxLiveSessions) return undefined;
    const { appId, appName } = oldest.details;
    this.#end(appId);
    return { appId, appName };
  }

  #find(sessionId: string): PtySession | undefined {
    return [...this.#sessions.values()].find((session) => session.sessionId === sessionId);
  }

  /**
   * Gives undefined for an unknown id and throws for a window that is not attached, so callers
   * decide only what a missing session means.
   */
  #findAuthorized(sessionId: string, window: WindowEndpoint): PtySession | undefined {
    const session = this.#find(sessionId);
    if (!session || session.isAttached(window)) return session;
    const message = "Terminal session is not attached to this window";
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  }
}

export const ptySessionManager = new PtySessionManager();
