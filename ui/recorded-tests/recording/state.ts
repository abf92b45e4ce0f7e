import { atom } from "jotai";
import { appFieldName, secretFieldPrefix } from "#bridge/contracts/chat.ts";
import type { TestIsolation } from "#bridge/contracts/tests.ts";
import type {
  RecordedAction,
  RecordedTestDraft,
  TestAuthMode,
  Viewport,
} from "#bridge/shared/recorder/records.ts";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

export interface ReviewView {
  isCollapsed?: boolean;
  isConfirmingDiscard?: boolean;
}

export interface RecorderState {
  phase:
    | "idle"
    | "starting"
    | "authenticating"
    | "recording"
    | "finishing"
    | "reviewing"
    | "stopping";
  /** What was recorded so far, with the keystrokes in one field already merged. */
  actions: readonly RecordedAction[];
  isolation?: TestIsolation;
  /** "none" also after a failed sign-in. */
  authMode?: TestAuthMode;
  /** The size of the page at the start: a layout for phones has other buttons. */
  viewport?: Viewport | undefined;
  warnings?: readonly Phrase[];
  /** The current step of the set-up. */
  progress?: Phrase | undefined;
  /** Under review. */
  draft?: RecordedTestDraft;
  limitReached?: boolean;
  awaitingAssertions?: boolean;
  /** Kept here, because the bar is created anew with the preview: after a restart, during a review. */
  reviewView?: ReviewView;
}

export const idleRecorder: RecorderState = { phase: "idle", actions: [] };

/** Holds only the apps that have something to show. */
export const recorderStatesAtom = atom<ReadonlyMap<number | null, RecorderState>>(new Map());

export const currentRecorderStateAtom = atom(
  (get) => get(recorderStatesAtom).get(get(selectedAppIdAtom)) ?? idleRecorder,
);

export const recorderPhaseAtom = atom((get) => get(currentRecorderStateAtom).phase);

export const recordingProgressMessageAtom = atom((get) => {
  const { phase, progress } = get(currentRecorderStateAtom);
  if (phase === "finishing") return phrase("home:tests.recording.wrappingUpRecording");
  if (phase === "stopping") return phrase("home:tests.recording.cleaningUpTestEnvironment");
  if (phase === "authenticating") return phrase("home:tests.recording.signingInTestUser");
  return progress ?? phrase("home:tests.recording.settingUpTestEnvironment");
});

/** The steps of an app's recording, which a quit would else take along. They may hold a password. */
export const keptRecordingAtom = (appId: number) =>
  begunFieldAtom<RecordedTestDraft>(appFieldName(`${secretFieldPrefix}recording`, appId));

export const updateRecorderStateAtom = atom(
  null,
  (get, set, appId: number, update: (state: RecorderState) => RecorderState) => {
    const states = get(recorderStatesAtom);
    const state = update(states.get(appId) ?? idleRecorder);
    const { phase, draft, actions, authMode = "none", viewport } = state;
    const isIdle = phase === "idle";
    set(recorderStatesAtom, isIdle ? withoutEntry(states, appId) : withEntry(states, appId, state));
    const kept = keptRecordingAtom(appId);
    if (isIdle || phase === "stopping") set(kept, undefined);
    else if (draft) set(kept, draft);
    else if (phase === "recording" && actions.length > 0)
      set(kept, {
        version: 1,
        draftId: crypto.randomUUID(),
        authMode,
        viewport,
        actions: [...actions],
      });
  },
);

/** A wish to record that waits for the user's confirmation. */
export const pendingRecordingStartAtom = atom<{
  appId: number;
  startPath?: string | undefined;
} | null>(null);
