import { useEffect, useMemo, useState } from "react";
import { useVersions } from "#ui/base/data/use-versions.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { numberVersions, type VersionEntry } from "./entries.ts";
import { NoteSaver } from "./note-saver.ts";

export type HistoryActions = ReturnType<typeof useHistory>["actions"];

/** The versions of an app, or of the branch that it has left, with the user's edits since. */
export function useHistory(appId: number, branch: string | null) {
  const { versions, loading, error, refreshVersions, setVersionFavorite, setVersionNote } =
    useVersions(appId, branch);
  const [typedNotes, setTypedNotes] = useState<ReadonlyMap<string, string | null>>(new Map());
  const [favorites, setFavorites] = useState<ReadonlyMap<string, boolean>>(new Map());
  useEffect(() => void refreshVersions(), [refreshVersions]);

  const [actions] = useState(() => {
    const showNote = (oid: string, note: string | null) =>
      setTypedNotes((all) => withEntry(all, oid, note));
    // A saved note keeps its text: the host's is trimmed, and would swallow a blank just typed.
    const notes = new NoteSaver({
      save: (versionId, note) => setVersionNote({ appId, versionId, note }),
      onFailure: showNote,
    });
    return {
      notes,
      changeNote({ oid, note: shownNote }: VersionEntry, note: string) {
        showNote(oid, note);
        notes.change(oid, note, shownNote);
      },
      toggleFavorite({ oid, isFavorite }: VersionEntry) {
        const wanted = !isFavorite;
        setFavorites((all) => withEntry(all, oid, wanted));
        // Then the list knows it, also when another window changes it again. A later click stays.
        const forget = () =>
          setFavorites((all) => (all.get(oid) === wanted ? withoutEntry(all, oid) : all));
        setVersionFavorite({ appId, versionId: oid, isFavorite: wanted }).then(forget, forget);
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
      numbered.map((entry) => {
        const { oid } = entry;
        const note = typedNotes.get(oid);
        const isFavorite = favorites.get(oid) ?? entry.isFavorite;
        if (note === undefined && isFavorite === entry.isFavorite) return entry;
        return { ...entry, isFavorite, note: note === undefined ? entry.note : note };
      }),
    [numbered, typedNotes, favorites],
  );
  return { entries, loading, error, refreshVersions, actions };
}
