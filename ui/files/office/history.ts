const maxSnapshots = 100;

/** What an editor can take back. A snapshot is never changed, so they share what is the same. */
export interface History<Snapshot> {
  past: readonly Snapshot[];
  present: Snapshot;
  future: readonly Snapshot[];
}

/** Undoes or redoes. Returns the very same history when there is nothing left. */
export type HistoryStep = <Snapshot>(history: History<Snapshot>) => History<Snapshot>;

export const startHistory = <Snapshot>(present: Snapshot): History<Snapshot> => ({
  past: [],
  present,
  future: [],
});

export const commit = <Snapshot>(
  { past, present }: History<Snapshot>,
  next: Snapshot,
): History<Snapshot> => ({
  past: [...past, present].slice(1 - maxSnapshots),
  present: next,
  future: [],
});

export const undo: HistoryStep = (history) => {
  const { past, present, future } = history;
  const previous = past.at(-1);
  if (previous === undefined) return history;
  return { past: past.slice(0, -1), present: previous, future: [present, ...future] };
};

export const redo: HistoryStep = (history) => {
  const [next, ...future] = history.future;
  if (next === undefined) return history;
  return { past: [...history.past, history.present], present: next, future };
};
