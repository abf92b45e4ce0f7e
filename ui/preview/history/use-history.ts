import { useEffect, useMemo, useState } from "react";
import type { VersionRecord } from "#bridge/contracts/version.ts";
import { useVersions } from "#ui/base/data/use-versions.ts";
import { withEntry } from "#ui/base/state/collections.ts";
import { numberVersions, type VersionEntry } from "./entries.ts";
import { NoteSaver } from "./note-saver.ts";

type Edits = Partial<Pick<VersionRecord, "isFavorite" | "note">>;

export type HistoryActions = ReturnType<typeof useHistory>["actions"];

/**
 * The versions as they were when the pane opened, with the user's edits since. The host's list ends
 * at the version that is checked out, so it gets shorter during a preview.
 */
export function useHistory(appId: number) {
  const { versions, loading, refreshVersions, setVersionFavorite, setVersionNote } =
    useVersions(appId);
  const [copy, setCopy] = useState(versions);
  const [edits, setEdits] = useState<ReadonlyMap<string, Edits>>(new Map());
  useEffect(() => {
    void refreshVersions().then(({ data }) => data && setCopy(data));
  }, [refreshVersions]);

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
  useEffect(() => () => actions.notes.flushAll(), [actions]);

  const shown = copy.length > 0 ? copy : versions;
  const numbered = useMemo(() => numberVersions(shown), [shown]);
  const entries = useMemo(
    () =>
      numbered.map((entry) =>
        edits.has(entry.oid) ? { ...entry, ...edits.get(entry.oid) } : entry,
      ),
    [numbered, edits],
  );
  return { entries, loading, actions };
}
