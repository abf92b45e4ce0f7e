/*
 * Runs one capture state machine per app and carries out the commands that its transitions return.
 * Events enter through `send`; `#execute` then sets timers, calls the host or posts to the frame,
 * and the results return as further events. A capture goes from the settle wait to the commit
 * hash, the request to the page and the save. The page's answer is not awaited here: it must come
 * in through `send` as a RESPONSE with the same request id.
 */
import type { QueryClient } from "@tanstack/react-query";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import type { MessageOfType } from "#bridge/shared/preview-page/messages.ts";
import { type Clock, defaultClock } from "#bridge/shared/state/clock.ts";
import { immediateScheduler, StateMachineDispatcher } from "#bridge/shared/state/dispatcher.ts";
import { KeyedTimerSet } from "#bridge/shared/state/keyed-timer-set.ts";
import { createTransitionTraceObserver } from "#bridge/shared/state/transition-trace.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { KeyedControllerHost } from "#ui/machines/keyed-controller-host.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import type { PreviewIframeManager } from "../frame/manager.ts";
import { shortenPicture } from "./shorten-picture.ts";
import {
  initialScreenshotCaptureState,
  type ScreenshotCaptureCommand as Command,
  type ScreenshotCaptureEvent as Event,
  type ScreenshotCaptureSource,
  type ScreenshotCaptureState,
  transitionScreenshotCapture,
} from "./transition.ts";

/** How long a page gets to fetch its data and images before its picture is taken. */
const settleMs = 3000;

/**
 * Uncommitted work, such as an agent's, belongs to no version. Under this hash its picture shows on
 * the app's card, and does not replace that of the last commit.
 */
const uncommittedHash = "0".repeat(40);

interface Services {
  frames: Pick<PreviewIframeManager, "post">;
  queryClient: QueryClient;
  clock?: Clock;
}

type Send = (event: Event) => void;

/** Takes one picture of each version of an app, while this window shows its preview. */
export class ScreenshotManager {
  readonly #frames: Services["frames"];
  readonly #queryClient: QueryClient;
  readonly #timers: KeyedTimerSet<Event, number>;
  readonly #machines = new KeyedControllerHost(
    (appId: number) =>
      new StateMachineDispatcher<ScreenshotCaptureState, Event, Command>({
        initialState: initialScreenshotCaptureState,
        transition: transitionScreenshotCapture,
        scheduler: immediateScheduler(),
        runCommand: (command, send) => this.#execute(appId, command, send),
        // Without a request id, this ends whichever capture is past "pending", so that the machine
        // goes on to the queued one or to idle and does not get stuck.
        mapUnexpectedCommandError: () => ({ type: "SAVE_FAILED" }),
        observer: createTransitionTraceObserver("screenshot", String(appId), {
          describeState: ({ capture }: ScreenshotCaptureState) => capture.status,
        }),
      }),
  );
  #disposed = false;

  constructor({ frames, queryClient, clock = defaultClock }: Services) {
    this.#frames = frames;
    this.#queryClient = queryClient;
    this.#timers = new KeyedTimerSet(clock);
  }

  readonly requestCapture = (appId: number, source: ScreenshotCaptureSource): void =>
    this.send(appId, { type: "CAPTURE_REQUESTED", source });

  send(appId: number, event: Event): void {
    // The first event for an app creates its machine, so an event that comes after `dispose` has
    // to stop here.
    if (!this.#disposed) this.#machines.ensure(appId).send(event);
  }

  /** The app was deleted. */
  readonly disposeKey = (appId: number): void => {
    // A settle timer left running would still fire for the deleted app.
    this.#timers.remove(String(appId));
    this.#machines.disposeKey(appId);
  };

  dispose(): void {
    this.#disposed = true;
    this.#timers.dispose();
    this.#machines.dispose();
  }

  async #execute(appId: number, command: Command, send: Send): Promise<void> {
    switch (command.type) {
      case "schedule-settle":
        // The token comes back in the elapsed event. After two loads with tokens 1 and 2, the
        // machine ignores an event with token 1 and moves on with 2.
        return this.#timers.replace(String(appId), command.settleToken, settleMs, elapsed, send);
      case "cancel-settle":
        return this.#timers.remove(String(appId));
      case "resolve-commit-hash":
        return send(await resolveCommit(appId, command.requestId));
      case "post-capture-request":
        // The spread passes on the request id, by which the answer is matched; `type` comes last
        // to replace the command's own.
        return this.#frames.post(appId, { ...command, type: "velkrin-studio-take-screenshot" });
      case "save-screenshot":
        return send(await this.#save(appId, command));
      default:
        return checkExistingScreenshots(appId, send);
    }
  }

  async #save(
    appId: number,
    { commitHash, dataUrl }: MessageOfType<Command, "save-screenshot">,
  ): Promise<Event> {
    try {
      const picture = await shortenPicture(dataUrl);
      await ipcClient.app.saveAppScreenshot({ appId, commitHash, dataUrl: picture });
    } catch (error) {
      console.error("Failed to save app screenshot:", error);
      return { type: "SAVE_FAILED" };
    }
    // Runs only after a successful save, and is not awaited, so that a slow refetch does not hold
    // up a queued capture.
    for (const queryKey of [queryKeys.apps.screenshots({ appId }), queryKeys.apps.thumbnails])
      void this.#queryClient.invalidateQueries({ queryKey });
    return { type: "SAVED" };
  }
}

/**
 * The request id is made once the wait is over, and ties both the commit hash and the page's
 * answer to this one capture.
 */
function elapsed(settleToken: number): Event {
  return {
    type: "SETTLE_ELAPSED",
    settleToken,
    requestId: defaultIdSource.next("screenshot-capture"),
  };
}

/**
 * Commit "abc" with no uncommitted files gives "abc", and with one such file the forty zeros. A
 * missing commit and a failed call both end in SAVE_FAILED with the request id, so a late failure
 * cannot end a newer capture.
 */
async function resolveCommit(appId: number, requestId: string): Promise<Event> {
  try {
    const { commitHash } = await ipcClient.app.getCurrentCommitHash({ appId });
    if (commitHash) {
      const uncommitted = await ipcClient.git.getUncommittedFiles({ appId });
      const hash = uncommitted.length > 0 ? uncommittedHash : commitHash;
      return { type: "COMMIT_RESOLVED", hash, requestId };
    }
  } catch (error) {
    console.warn("Failed to resolve commit hash for screenshot", error);
  }
  return { type: "SAVE_FAILED", requestId };
}

async function checkExistingScreenshots(appId: number, send: Send): Promise<void> {
  // A failed call gives null, which is not taken for an empty list: no capture is asked for unless
  // the host reports zero pictures.
  const stored = await ipcClient.app.listAppScreenshots({ appId }).catch(() => null);
  if (stored?.screenshots.length === 0) send({ type: "CAPTURE_REQUESTED", source: "fallback" });
}
