/*
 * Keeps an app on isolated data from the start of a recording until it is stopped, and then puts
 * it back. The constructor registers the session and queues it with the operation coordinator;
 * `#hold` then runs inside that one operation: prepare, wait for `stop`, tear down. Two promises
 * face outwards: `started` says whether recording may begin, and `done` tells how the app was
 * left. Whatever ends the session goes through `stop`, which both aborts a running set-up and ends
 * the wait.
 */
import { randomUUID } from "node:crypto";
import {
  type RecordingEndedEvent,
  recordingEvents,
  type RecordingStartResult,
} from "#bridge/contracts/recording.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isOnTestBranch, loadApp } from "#host/apps/app-records.ts";
import { appOperationCoordinator, claimsOfUnknownWork } from "#host/apps/operation-coordinator.ts";
import {
  activeRecordingSessions,
  type RecordingEnd,
  type RecordingSession,
  type RecordingStopOptions,
} from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import type { IsolatedTestEnvironment } from "../isolation/environment.ts";
import { notRestoredFrom } from "../isolation/leftover-branch.ts";
import { setupIsolatedTestEnvironment } from "../isolation/setup.ts";

const log = createLogger("recording_handlers");

const sessionLimitMs = 30 * 60_000;

export const endedBeforeReady = "The recording session ended before its environment was ready.";

/**
 * `infraError` is what `#hold` goes by to tell a refusal from a session that is ready.
 */
export function refusedStart(appId: number, message: string): RecordingStartResult {
  return { appId, isolation: { mode: "none" }, auth: { mode: "none" }, infraError: { message } };
}

export interface SessionRequest {
  appId: number;
  /** The window that records; the session ends with it. */
  window: WindowEndpoint;
  clearPreviewStorage(origin: string): Promise<void>;
}

type Ending = Pick<RecordingEndedEvent, "reason" | "message">;

/** Holds an app on isolated data while the user records. Creating one registers and starts it. */
export class HostRecordingSession implements RecordingSession {
  readonly appId: number;
  readonly done: Promise<RecordingEnd>;
  readonly #request: SessionRequest;
  readonly #sessionId = randomUUID();
  /**
   * A promise settles once, so the second `resolve` in `#hold` has no effect on a session that
   * already started.
   */
  readonly #started = Promise.withResolvers<RecordingStartResult>();
  readonly #stopped = Promise.withResolvers<Ending>();
  readonly #abort = new AbortController();
  readonly #unregister: () => void;
  #stopOptions: RecordingStopOptions | undefined;
  /**
   * Stays undefined when `#prepare` refuses before the set-up; `#tearDown` then has no environment
   * to undo.
   */
  #environment: IsolatedTestEnvironment | undefined;
  #clearedOrigin: string | undefined;

  constructor(request: SessionRequest) {
    const { appId, window } = request;
    this.appId = appId;
    this.#request = request;
    // Registered before queuing, so a session that still waits for its turn can already be found
    // and stopped.
    activeRecordingSessions.set(appId, this);
    const timer = setTimeout(() => this.stop("timed-out"), sessionLimitMs);
    // A crashed or reloaded page has forgotten its recording, and could never stop it.
    const stopListening = window.on("document-ended", () => this.stop("app-stopped"));
    this.#unregister = () => {
      activeRecordingSessions.delete(appId);
      clearTimeout(timer);
      stopListening();
    };
    // A window that is already gone may send no further event, so it is checked once by hand. The
    // abort then makes `#prepare` refuse.
    if (window.isDestroyed()) this.stop("app-stopped");
    // Comes last, because `#queue` starts running at once and needs the fields set above.
    this.done = this.#queue();
  }

  /** Resolves when the window may begin to record, or with the reason why it may not. */
  get started(): Promise<RecordingStartResult> {
    return this.#started.promise;
  }

  stop(reason: Ending["reason"], options?: RecordingStopOptions): void {
    // The first stop wins: later reasons and options are dropped, so a timeout can't replace the
    // user's own stop.
    if (this.#abort.signal.aborted) return;
    this.#stopOptions = options;
    // Stops a set-up that is under way. If the set-up finishes all the same, `#stopped` is already
    // resolved below and `#hold` goes straight on to the teardown.
    this.#abort.abort();
    const limit = "Recording stopped after reaching the 30-minute session limit.";
    this.#stopped.resolve({ reason, message: reason === "timed-out" ? limit : undefined });
  }

  async #queue(): Promise<RecordingEnd> {
    const { appId } = this;
    if (appOperationCoordinator.isBusy(appId, claimsOfUnknownWork))
      this.#report("Waiting for a previous app operation to finish…\n");
    try {
      const request = { appId, operation: "start-recording", resources: claimsOfUnknownWork };
      // The claims are held for the whole recording and its teardown, not just for the set-up.
      return await appOperationCoordinator.run(request, () => this.#hold());
    } catch (error) {
      log.warn(`Recording admission was refused for app ${appId}: ${errorMessage(error)}`);
      this.#unregister();
      const message =
        "This app is temporarily unavailable. Wait for the current app operation to finish, then try recording again.";
      this.#started.resolve(refusedStart(appId, message));
      // Reports the settings as intact so that whoever awaits `done` gets an answer, not a
      // rejection.
      return { envRestored: true };
    }
  }

  async #hold(): Promise<RecordingEnd> {
    const { appId } = this;
    // An error becomes a refusal, so the teardown below still runs for whatever was set up before
    // it.
    const result = await this.#prepare().catch((error: unknown) => {
      log.error(`Recording session for app ${appId} failed: ${errorMessage(error)}`);
      return refusedStart(appId, "Couldn't set up the recording session.");
    });
    // Stays undefined for a refused start, which the window learns about through `started` and not
    // through an ended event.
    let ending: Ending | undefined;
    if (!result.infraError) {
      this.#started.resolve(result);
      ending = await this.#stopped.promise;
    }

    // The session stays registered until the app is back, so it can still be found during the
    // teardown.
    const end = await this.#tearDown();
    this.#unregister();
    // A refusal waits until here, so that the user can try again at once.
    this.#started.resolve(result);
    // This outranks the original reason, and sends an event even after a refused start, since the
    // user has to act on it.
    if (!end.envRestored) {
      const message =
        "Morvint Studio couldn't restore your app's real database settings after recording. Restore .env.local before running the app again.";
      ending = { reason: "error", message };
    }
    const event = ending && { appId, sessionId: this.#sessionId, ...ending };
    if (event) safeSend(this.#request.window, recordingEvents.ended.channel, event);
    return end;
  }

  async #prepare(): Promise<RecordingStartResult> {
    const { appId } = this;
    const { signal } = this.#abort;
    // The session may have been stopped while it queued. The app is also loaded only now, because
    // its settings may have changed during the wait.
    if (signal.aborted) return refusedStart(appId, endedBeforeReady);
    const app = loadApp(appId);
    if (!app.testingEnabled)
      return refusedStart(appId, "Testing was disabled while the recording was waiting to start.");
    if (isOnTestBranch(app)) return refusedStart(appId, notRestoredFrom("operation"));

    const emit = (message: string) => this.#report(message);
    // Stored before it is judged, so that `#tearDown` also reaches an environment that reports an
    // error.
    this.#environment = await setupIsolatedTestEnvironment({ app, signal, emit });
    const { isolation, infraError, authSetup: auth = { mode: "none" } } = this.#environment;
    if (infraError) return { ...refusedStart(appId, infraError.message), isolation };

    // Looked up after the set-up, which may have restarted the app.
    const proxy = runningApps.get(appId)?.proxy;
    if (!proxy?.url) {
      return refusedStart(
        appId,
        "The app stopped while the recording environment was being set up. Start it again and retry.",
      );
    }
    const warning = await this.#signOut(new URL(proxy.url).origin);
    const { authBootstrapToken } = proxy;
    return { appId, sessionId: this.#sessionId, isolation, auth, authBootstrapToken, warning };
  }

  /** The test replays in a fresh browser, so it is recorded in one. Returns a warning on failure. */
  async #signOut(origin: string): Promise<string | undefined> {
    this.#report(
      "Clearing the preview's cookies and local storage so the recording starts signed out…\n",
    );
    // Set before the attempt, so that storage is cleared again at the end even if this first
    // clearing fails.
    this.#clearedOrigin = origin;
    try {
      await this.#request.clearPreviewStorage(origin);
      return undefined;
    } catch (error) {
      log.warn(`Couldn't clear preview storage for app ${this.appId}: ${errorMessage(error)}`);
      return "Couldn't clear the preview's stored session, so this recording may start already signed in. The generated test replays from a clean browser.";
    }
  }

  /**
   * Clears the preview first, so that the temporary user's session is gone before the app returns
   * to real data. A failure there is logged and must not prevent the environment's own teardown.
   */
  async #tearDown(): Promise<RecordingEnd> {
    try {
      if (this.#clearedOrigin) await this.#request.clearPreviewStorage(this.#clearedOrigin);
    } catch (error) {
      log.warn(
        `Couldn't clear the recording's preview session for app ${this.appId}; the preview may still hold the temporary test user's credentials: ${errorMessage(error)}`,
      );
    }
    return (await this.#environment?.teardown(this.#stopOptions)) ?? { envRestored: true };
  }

  #report(message: string): void {
    const { appId, window } = this.#request;
    safeSend(window, recordingEvents.setupProgress.channel, { appId, message });
  }
}
