/*
 * Keeps undo and redo as whole workbooks around the present one, without changing a given history:
 * each step returns a new one, or the same if there is nowhere to go.
 */
import type { Workbook } from "#bridge/shared/office/formula/sheet.ts";

const maxSnapshots = 100;

export interface History {
  past: readonly Workbook[];
  present: Workbook;
  future: readonly Workbook[];
}

export const startHistory = (present: Workbook): History => ({ past: [], present, future: [] });

/**
 * With 100 snapshots the slice starts at -99, so 99 past workbooks and the present remain. A
 * commit drops what could be redone.
 */
export const commitWorkbook = ({ past, present }: History, next: Workbook): History => ({
  past: [...past, present].slice(1 - maxSnapshots),
  present: next,
  future: [],
});

export function undo(history: History): History {
  const { past, present, future } = history;
  const previous = past.at(-1);
  if (!previous) return history;
  return { past: past.slice(0, -1), present: previous, future: [present, ...future] };
}

export function redo(history: History): History {
  const [next, ...future] = history.future;
  return next ? { past: [...history.past, history.present], present: next, future } : history;
}
