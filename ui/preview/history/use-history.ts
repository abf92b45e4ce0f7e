import { useEffect, useMemo, useState } from "react";
import type { VersionRecord } from "#bridge/contracts/version.ts";
import { useVersions } from "#ui/base/data/use-versions.ts";
import { withEntry } from "#ui/base/state/collections.ts";
import { numberVersions, type VersionEntry } from "./entries.ts";
import { NoteSaver } from "./note-saver.ts";

type Edits = Partial<Pick<VersionRecord, "isFavorite" | "note">>;

export type HistoryActions = ReturnType<typeof useHistory>["actions"];

/** The versions of an app, or of the branch that it has left, with the user's edits since. */
export function useHistory(appId: number, branch: string | null) {
  const { versions, loading, error, refreshVersions, setVersionFavorite, setVersionNote } =
    useVersions(appId, branch);
  const [edits, setEdits] = useState<ReadonlyMap<string, Edits>>(new Map());
  useEffect(() => void refreshVersions(), [refreshVersions]);

  const [actions] = useState(() => {
    const edit = (oid: string, change: Edits) =>
      setEdits((all) => withEntry(all, oid, { ...all.get(oid), ...change }));
    // A saved note keeps its text: the host's is trimmed, and would swallow a blank just typed.
    const notes = new NoteSaver({
      save: (versionId, note) => setVersionNote({ appId, versionId, note }),
      onFailure: (oid, note) => edit(oid, { note }),
    });
    return {
      notes,
      changeNote({ oid, note: shownNote }: VersionEntry, note: string) {
        edit(oid, { note });
        notes.change(oid, note, shownNote);
      },
      toggleFavorite({ oid, isFavorite }: VersionEntry) {
        edit(oid, { isFavorite: !isFavorite });
        setVersionFavorite({ appId, versionId: oid, isFavorite: !isFavorite }).catch(() =>
          edit(oid, { isFavorite }),
        );
      },
    };
  });
  useEffect(() => {
    const saveNotes = () => actions.notes.flushAll();
    // No effect is notified when the window closes.
    addEventListener("pagehide", saveNotes);
    return () => {
      removeEventListener("pagehide", saveNotes);
      saveNotes();
    };
  }, [actions]);

  const numbered = useMemo(() => numberVersions(versions), [versions]);
  const entries = useMemo(
    () =>
      numbered.map((entry) =>
        edits.has(entry.oid) ? { ...entry, ...edits.get(entry.oid) } : entry,
      ),
    [numbered, edits],
  );
  return { entries, loading, error, refreshVersions, actions };
}
