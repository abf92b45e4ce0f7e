import { atom } from "jotai";
import type { TestIsolation } from "#bridge/contracts/tests.ts";
import type {
  RecordedAction,
  RecordedTestDraft,
  TestAuthMode,
} from "#bridge/shared/recorder/records.ts";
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

export const updateRecorderStateAtom = atom(
  null,
  (_get, set, appId: number, update: (state: RecorderState) => RecorderState) =>
    set(recorderStatesAtom, (states) => {
      const state = update(states.get(appId) ?? idleRecorder);
      return state.phase === "idle" ? withoutEntry(states, appId) : withEntry(states, appId, state);
    }),
);

/** A wish to record that waits for the user's confirmation. */
export const pendingRecordingStartAtom = atom<{
  appId: number;
  startPath?: string | undefined;
} | null>(null);
