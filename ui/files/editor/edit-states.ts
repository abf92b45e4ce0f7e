import { atom, useAtomValue, useSetAtom, useStore } from "jotai";
import { selectAtom } from "jotai/utils";
import { useEffect, useMemo } from "react";
import { appFieldName, secretFieldPrefix } from "#bridge/contracts/chat.ts";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import { begunAtom, begunFieldAtom } from "#ui/base/state/begun.ts";
import { withEntry, withMember, withoutEntry } from "#ui/base/state/collections.ts";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { encodePath } from "../paths.ts";

export interface AppFile {
  appId: number;
  filePath: string;
}

export interface EditState {
  isDirty: boolean;
  isSaving: boolean;
  /** A save was held back, because the file on the disk has changed under the edits. */
  hasConflict: boolean;
}

export const savedState: EditState = { isDirty: false, isSaving: false, hasConflict: false };

export const editorModelUri = ({ appId, filePath }: AppFile): string =>
  `file:///app-${appId}/${encodePath(filePath)}`;

/** The files of this window that are edited or being saved, by `editorModelUri`. */
export const editStatesAtom = atom<ReadonlyMap<string, AppFile & EditState>>(new Map());

const deletedAppsAtom = atom<ReadonlySet<number>>(new Set<number>());

/** The files of a deleted app can't be saved any more, so their edits concern nobody. */
const forgetAppEditsAtom = atom(null, (get, set, appId: number) => {
  set(deletedAppsAtom, (deleted) => withMember(deleted, appId));
  const left = [...get(editStatesAtom)].filter(([, file]) => file.appId !== appId);
  set(editStatesAtom, new Map(left));
});

/** Called at every keystroke, so it changes the map only when the state differs. */
export const publishEditStateAtom = atom(null, (get, set, file: AppFile, state: EditState) => {
  if (get(deletedAppsAtom).has(file.appId)) return;
  const [states, uri] = [get(editStatesAtom), editorModelUri(file)];
  const { isDirty, isSaving, hasConflict } = states.get(uri) ?? savedState;
  if (state.isDirty === isDirty && state.isSaving === isSaving && state.hasConflict === hasConflict)
    return;
  set(
    editStatesAtom,
    state.isDirty || state.isSaving
      ? withEntry(states, uri, { ...file, ...state })
      : withoutEntry(states, uri),
  );
});

const keptPrefix = `${secretFieldPrefix}office `;

/** The edits of an office file that are not in it yet. They outlast a crash. The file may hold secrets. */
export const keptEditsAtom = <Edits>({ appId, filePath }: AppFile) =>
  begunFieldAtom<Edits>(appFieldName(keptPrefix + filePath, appId));

const keptFilesAtom = selectAtom(
  begunAtom,
  (begun): AppFile[] =>
    [...begun].flatMap(([field, { size }]) => {
      if (size === 0 || !field.startsWith(keptPrefix)) return [];
      const end = field.lastIndexOf(" ");
      return { appId: Number(field.slice(end)), filePath: field.slice(keptPrefix.length, end) };
    }),
  deepEqual,
);

/** Also those with edits of an earlier run that nobody has opened since. */
const unsavedFilesAtom = atom((get): AppFile[] => [
  ...[...get(editStatesAtom).values()].filter(({ isDirty }) => isDirty),
  ...get(keptFilesAtom),
]);

const unsavedPathsIn = (files: readonly AppFile[], appId: number | null): ReadonlySet<string> =>
  new Set(files.filter((file) => file.appId === appId).map(({ filePath }) => filePath));

export function useEditState(file: AppFile): EditState {
  return useAtomValue(editStatesAtom).get(editorModelUri(file)) ?? savedState;
}

export function useUnsavedFilePaths(appId: number | null): ReadonlySet<string> {
  const files = useAtomValue(unsavedFilesAtom);
  return useMemo(() => unsavedPathsIn(files, appId), [files, appId]);
}

/** For what moves or copies a file, or a folder with all in it: the new one would lack the edits on the screen. */
export function useAssertSaved(appId: number): (path?: string) => void {
  const unsaved = useUnsavedFilePaths(appId);
  return (path) => {
    const name = [...unsaved].find((file) => !path || `${file}/`.startsWith(`${path}/`));
    if (name) throw new Error(String(phrase("home:files.manager.saveFirst", { name })));
  };
}

/** Adds the files that are gone from the disk but still have edits: a row must lead to them. */
export function useFilesWithEdits(appId: number, files: readonly string[]): readonly string[] {
  const unsaved = useUnsavedFilePaths(appId);
  return useMemo(() => [...new Set([...files, ...unsaved])], [files, unsaved]);
}

const hasEditsAtom = atom((get) => get(editStatesAtom).size > 0);

/** Has the browser ask before the window closes or reloads with edits that are not on the disk. */
export function useUnsavedEditsGuard(): void {
  useEntityDeletedHandler("app", useSetAtom(forgetAppEditsAtom));
  const hasEdits = useAtomValue(hasEditsAtom);
  useEffect(() => {
    if (!hasEdits) return undefined;
    const ask = (event: Event) => event.preventDefault();
    addEventListener("beforeunload", ask);
    return () => removeEventListener("beforeunload", ask);
  }, [hasEdits]);
}

/** A user who asks about the figures on his screen would get an answer from those in the file. */
export function useUnseenEditsNotice(): void {
  const store = useStore();
  const chatStreams = useChatStreamManager();
  useEffect(
    () =>
      chatStreams.subscribeSubmit(() => {
        const unseen = unsavedPathsIn(store.get(unsavedFilesAtom), store.get(selectedAppIdAtom));
        const files = [...unseen].join(", ");
        if (files) showWarning(phrase("home:files.editor.unseenEdits", { files }));
      }),
    [store, chatStreams],
  );
}
