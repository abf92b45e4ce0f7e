/*
 * Takes the recording of one app from setup through optional sign-in and capture to a draft under
 * review, or back to idle. Progress lives in the shared store under the app's id, while the
 * running session is a private object whose abort controller marks its end. User actions, host
 * events and leaving the app may all try to end the same session, and `#endRecording` lets just
 * the first of them through. Page messages come in through `receive`: steps go to the state, the
 * rest to the session's PageLink.
 */
import type { useStore } from "jotai";
import type { RecordingEndedEvent } from "#bridge/contracts/recording.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { PageMessage } from "#bridge/shared/preview-page/messages.ts";
import { addAction } from "#bridge/shared/recorder/add-action.ts";
import {
  isAppRelativePath,
  maxRecordedActions,
  parseRecordedAction,
  type RecordedTestDraft,
  recordedActionSchema,
} from "#bridge/shared/recorder/records.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase, verbatim } from "#ui/base/translations/translator.ts";
import { PageLink, type RecordedPreview } from "./page-link.ts";
import {
  idleRecorder,
  keptRecordingAtom,
  type RecorderState,
  recorderStatesAtom,
  type ReviewView,
  updateRecorderStateAtom,
} from "./state.ts";

interface Session {
  /** Aborted as soon as nothing more is to be recorded. */
  readonly over: AbortController;
  /**
   * Missing until the host has answered the start; an ended event that arrives before then is
   * taken as meant for this session.
   */
  id?: string | undefined;
  page?: PageLink;
  /** The host ended it with an error, so its draft is not to be trusted. */
  hasFailed?: boolean;
}

/** The window's side of the recordings of one app, while the preview panel shows that app. */
export class RecordingController {
  readonly #appId: number;
  readonly #store: ReturnType<typeof useStore>;
  readonly #preview: RecordedPreview;
  /**
   * Stays set after the session has ended, so its abort signal, not its presence, tells whether it
   * still runs.
   */
  #session: Session | undefined;

  constructor(appId: number, store: ReturnType<typeof useStore>, preview: RecordedPreview) {
    this.#appId = appId;
    this.#store = store;
    this.#preview = preview;
  }

  /** Follows the host's events. The returned function also ends a running recording, for a review. */
  connect(): () => void {
    const { onEnded, onSetupProgress } = ipcClient.events.recording;
    const subscriptions = [
      onEnded((event) => event.appId === this.#appId && this.#onEnded(event)),
      onSetupProgress(
        ({ appId, message }) =>
          appId === this.#appId && this.#update({ progress: verbatim(message.trim()) }),
      ),
    ];
    void this.#takeUp();
    return () => {
      // The end of the session may still bring an error for the user.
      void this.#leave().then(() => subscriptions.forEach((unsubscribe) => unsubscribe()));
    };
  }

  /** Shows again what was recorded before a reload or a quit. */
  async #takeUp(): Promise<void> {
    const draft = this.#store.get(keptRecordingAtom(this.#appId));
    // A recording or review that is already in the store takes precedence over the kept draft.
    if (!draft || this.#state.phase !== "idle") return;
    this.#update({ phase: "reviewing", draft });
    // Hands the draft to the host again. A failure is only logged, and the review stays open.
    await ipcClient.recording
      .saveRecordedTestDraft({ appId: this.#appId, draft })
      .catch(console.warn);
  }

  async start(startPath = "/"): Promise<void> {
    if (this.#state.phase !== "idle") return;
    const session: Session = { over: new AbortController() };
    this.#session = session;
    this.#update({
      phase: "starting",
      progress: phrase("home:tests.recording.settingUpIsolatedRecording"),
    });
    try {
      await this.#prepare(session, startPath);
    } catch (error) {
      // Whoever aborted the session also takes care of the state, so the error that ended the
      // setup is not shown.
      if (session.over.signal.aborted) return;
      session.over.abort();
      this.#update(idleRecorder);
      showError(error);
    }
  }

  async #prepare(session: Session, startPath: string): Promise<void> {
    const { signal } = session.over;
    const started = await ipcClient.recording.startRecording({ appId: this.#appId });
    // Each wait in the setup is followed by such a check. The waits of PageLink resolve on an
    // abort instead of rejecting, so without the checks a cancelled setup would go on and arm the
    // page.
    signal.throwIfAborted();
    const { auth, authBootstrapToken: token, infraError, isolation } = started;
    if (infraError) throw new Error(infraError.message);
    // Commands to the page carry this token, so nothing can be recorded without it.
    if (!token) {
      await this.#stopOnHost();
      throw new Error(String(phrase("home:tests.recording.securePreviewRecordingUnavailable")));
    }
    const page = new PageLink(this.#preview, token, signal);
    // From here on, events are matched by session id and messages reach the page link.
    Object.assign(session, { id: started.sessionId, page });
    const warnings = [isolation.reason, started.warning].flatMap((text) =>
      text ? verbatim(text) : [],
    );
    this.#update({ isolation, authMode: auth.mode, warnings });

    let firstPath = startPath;
    if (auth.mode === "none") await page.reload({ atHome: startPath === "/" });
    else {
      this.#update({ phase: "authenticating" });
      const { ok, error, path } = await page.signIn(auth);
      // An abort during the sign-in looks like a timeout in the report; this keeps it from
      // becoming a warning.
      signal.throwIfAborted();
      const failure = error
        ? phrase("home:tests.recording.signInFailedBecause", { error })
        : phrase("home:tests.recording.signInFailed");
      if (ok) firstPath = path ?? "/";
      else {
        // A failed sign-in does not end the recording: it goes on signed out, at the path first
        // asked for, in a freshly loaded page.
        this.#update({ authMode: "none", warnings: [...warnings, failure] });
        await page.reload({ atHome: startPath === "/" });
      }
    }
    signal.throwIfAborted();

    // A path that the schema refuses, such as "//evil.test", leaves `data` undefined, and the
    // recording begins without a stored step. "/" is not stored either, as the generated test
    // opens there anyway. An empty list therefore means that there is nothing worth keeping.
    const opening = recordedActionSchema.safeParse({
      kind: "navigate",
      path: firstPath,
      initial: true,
    });
    page.arm();
    this.#update({
      phase: "recording",
      viewport: this.#preview.size(),
      actions: opening.data && firstPath !== "/" ? [opening.data] : [],
    });
  }

  /** For the messages of the preview's own page and origin. */
  receive(message: PageMessage): void {
    if (message.type === "velkrin-studio-recorder-action") this.#record(message.action);
    else this.#session?.page?.receive(message);
  }

  recordNavigation(path: string): void {
    if (isAppRelativePath(path)) this.#record({ kind: "navigate", path });
    else console.warn("Recorder ignored a navigation that resolves outside the app");
  }

  recordHistoryMove(kind: "back" | "forward" | "reload"): void {
    this.#record({ kind });
  }

  #record(data: unknown): void {
    const action = parseRecordedAction(data);
    // The phase stays "recording" during the flush of a stop, so the last steps of the page still
    // get in.
    if (!action || this.#state.phase !== "recording") return;
    const actions = addAction(this.#state.actions, action);
    // The list may reach exactly maxRecordedActions. The step that would exceed it is dropped, and
    // once the flag is set so are later ones, which keeps the recorded steps free of gaps.
    const isFull = this.#state.limitReached || actions.length > maxRecordedActions;
    this.#update(isFull ? { limitReached: true } : { actions });
  }

  async stopAndReview(): Promise<void> {
    const session = this.#session;
    // Has to come before the end, which disarms the page and cuts off its waits. It takes a second
    // at most; if something else ends the session meanwhile, the next line gives up.
    await session?.page?.flush();
    if (!session || !this.#endRecording()) return;
    await this.#review(session, async () => {
      await this.#stopOnHost();
      this.#preview.reload();
    });
  }

  /** The draft is saved before the session ends, and discarded when that goes wrong. */
  async #review(session: Session, endSession?: () => Promise<void>): Promise<void> {
    const { actions, authMode = "none", viewport } = this.#state;
    const draftId = crypto.randomUUID();
    const draft: RecordedTestDraft = {
      version: 1,
      draftId,
      authMode,
      viewport,
      actions: [...actions],
    };
    this.#update({ phase: "finishing" });
    try {
      await ipcClient.recording.saveRecordedTestDraft({ appId: this.#appId, draft });
    } catch (error) {
      // Treated like an error of the host: the session is still ended below, then the draft is
      // dropped.
      session.hasFailed = true;
      showError(phrase("home:tests.recording.couldNotKeep", { error: errorMessage(error) }));
    }
    await endSession?.();
    // Read only after the session has ended, because an error event during that wait sets the
    // flag.
    if (session.hasFailed) this.#discard(draftId);
    else this.#update({ phase: "reviewing", draft });
  }

  /** The user may only have looked at another app. */
  async #leave(): Promise<void> {
    const session = this.#session;
    // With no steps there is nothing to review. `cancel` does nothing when the session is already
    // over.
    if (!session || this.#state.actions.length === 0) await this.cancel();
    else if (this.#endRecording()) await this.#review(session, () => this.#stopOnHost());
  }

  async cancel(): Promise<void> {
    if (!this.#endRecording()) return;
    this.#update({ phase: "stopping" });
    await this.#stopOnHost();
    this.#preview.reload();
    this.#update(idleRecorder);
  }

  discardDraft(): void {
    if (this.#state.draft) this.#discard(this.#state.draft.draftId);
  }

  #discard(draftId: string): void {
    // The review closes at once; the host's answer is not awaited and its errors are ignored.
    this.#update(idleRecorder);
    ipcClient.recording.discardRecordedTestDraft({ appId: this.#appId, draftId }).catch(() => {});
  }

  setReviewView(changes: ReviewView): void {
    // Merged, so collapsing the steps does not also answer an open discard question, and the
    // reverse.
    this.#update({ reviewView: { ...this.#state.reviewView, ...changes } });
  }

  /** Changes nothing when another draft is under review by now. */
  setAwaitingAssertions(draftId: string, awaitingAssertions: boolean): void {
    if (this.#state.draft?.draftId === draftId) this.#update({ awaitingAssertions });
  }

  #onEnded({ sessionId, reason, message }: RecordingEndedEvent): void {
    const session = this.#session;
    // Only two known, different ids are a mismatch: "older" against "session" is ignored, an event
    // without an id is not.
    if (!session || (sessionId && session.id && sessionId !== session.id)) return;
    const failure = reason === "error" || reason === "timed-out";
    const text = message
      ? verbatim(message)
      : phrase("home:tests.recording.recordingSessionEndedUnexpectedly");
    if (!this.#endRecording()) {
      // This window is ending it already.
      session.hasFailed ||= reason === "error";
      if (reason === "error") showError(text);
      return;
    }
    this.#preview.reload();
    const { actions, warnings = [] } = this.#state;
    // An error drops the steps, while a time limit or a stopped app keeps them if there are some.
    // With no steps, a stopped app goes back to idle without a message.
    if (reason === "error" || actions.length === 0) {
      this.#update(idleRecorder);
      if (failure) showError(text);
      return;
    }
    if (failure) this.#update({ warnings: [...warnings, text] });
    // No `endSession` is passed, since the host has ended the session itself.
    void this.#review(session);
  }

  /** Returns false when no session was being prepared or recorded. */
  #endRecording(): boolean {
    const session = this.#session;
    if (!session || session.over.signal.aborted) return false;
    // Also releases every pending wait of the page link.
    session.over.abort();
    session.page?.disarm();
    return true;
  }

  async #stopOnHost(): Promise<void> {
    // Errors are swallowed so that callers can finish their own cleanup.
    await ipcClient.recording.stopRecording({ appId: this.#appId }).catch(() => {});
  }

  get #state(): RecorderState {
    return this.#store.get(recorderStatesAtom).get(this.#appId) ?? idleRecorder;
  }

  #update(changes: Partial<RecorderState>): void {
    // Merges into the state as it is at that moment, so fields set in between by other calls
    // survive.
    this.#store.set(updateRecorderStateAtom, this.#appId, (state) => ({ ...state, ...changes }));
  }
}
