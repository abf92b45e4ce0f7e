/*
 * Keeps the test run state and the test output per app in two private maps, changed only through
 * the write atoms here. The `current…` atoms follow the selected app and fall back to the idle
 * state or an empty text when it has no entry, as when no app is selected.
 */
import { atom } from "jotai";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { idleRunState, type TestPanelRunState } from "./run-state.ts";

const maxOutputLength = 500_000;

const testRunStatesAtom = atom<ReadonlyMap<number | null, TestPanelRunState>>(new Map());
const testOutputByAppAtom = atom<ReadonlyMap<number | null, string>>(new Map());

/** The apps whose offer to move their legacy tests was dismissed. */
export const dismissedLegacyTestOffersAtom = atom<ReadonlySet<number>>(new Set<number>());

export const currentTestRunStateAtom = atom(
  (get) => get(testRunStatesAtom).get(get(selectedAppIdAtom)) ?? idleRunState,
);

export const currentTestOutputAtom = atom(
  (get) => get(testOutputByAppAtom).get(get(selectedAppIdAtom)) ?? "",
);

export const updateTestRunStateAtom = atom(
  null,
  (_get, set, appId: number, update: (state: TestPanelRunState) => TestPanelRunState) =>
    set(testRunStatesAtom, (states) =>
      withEntry(states, appId, update(states.get(appId) ?? idleRunState)),
    ),
);

/**
 * Keeps the end of the output. With 499,990 characters stored, a chunk of 30 makes 500,020, and
 * the first 20 are dropped.
 */
export const appendTestOutputAtom = atom(null, (_get, set, appId: number, chunk: string) =>
  set(testOutputByAppAtom, (outputs) =>
    withEntry(outputs, appId, ((outputs.get(appId) ?? "") + chunk).slice(-maxOutputLength)),
  ),
);

export const clearTestOutputAtom = atom(null, (_get, set, appId: number) =>
  set(testOutputByAppAtom, (outputs) => withoutEntry(outputs, appId)),
);

/**
 * Removes the entries instead of resetting them, so a deleted app leaves nothing in either map.
 */
export const clearAppTestStateAtom = atom(null, (_get, set, appId: number) => {
  set(testRunStatesAtom, (states) => withoutEntry(states, appId));
  set(clearTestOutputAtom, appId);
});
