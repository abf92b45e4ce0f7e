import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { type ReactNode, useEffect } from "react";
import { queryKeys } from "#ui/base/query-keys.ts";
import { ConflictBanner } from "../editor/conflict-banner.tsx";
import { type AppFile, useEditState } from "../editor/edit-states.ts";
import type { EditSession } from "./edit-session.ts";
import { NotLoaded } from "./office-file.tsx";
import type { SavedFileProps } from "./toolbar.tsx";
import { type LoadSession, OpenOfficeFile } from "./open-office-file.ts";

interface EditedFileProps<Session> {
  file: AppFile;
  load: LoadSession<Session>;
  children: (session: Session, onDiscard: SavedFileProps["onDiscard"]) => ReactNode;
}

/** Loads a file for an editor, and again when it changes while it has no unsaved edits. */
export function EditedFile<Session extends EditSession>(props: EditedFileProps<Session>) {
  const file = { appId: props.file.appId, filePath: props.file.filePath };
  const store = useStore();
  const queryClient = useQueryClient();
  const queryKey = queryKeys.appFiles.officeEditor(file);
  const {
    data: opened,
    error,
    refetch,
  } = useQuery({
    queryKey,
    queryFn: (): Promise<OpenOfficeFile<Session>> =>
      OpenOfficeFile.open(file, props.load, store, queryClient.getQueryData(queryKey)),
    staleTime: 0,
    gcTime: 0,
  });
  const { hasConflict, isDirty } = useEditState(file);
  // What was written to the file while it had unsaved edits is not shown yet if the user has taken them back.
  useEffect(() => {
    if (!isDirty) void refetch({ cancelRefetch: false });
  }, [isDirty, refetch]);

  if (!opened || error) return <NotLoaded error={error} />;
  const discard = async (focused = document.activeElement) => {
    const theirs = await opened.discardEdits(focused);
    if (theirs) queryClient.setQueryData(queryKey, theirs);
    void queryClient.invalidateQueries({ queryKey });
  };
  return (
    // With kerning, a browser takes minutes for a word of some thousand letters.
    <div className="flex h-full min-w-0 flex-col bg-paper [font-kerning:none]">
      {hasConflict && (
        <ConflictBanner
          onOverwrite={() => void opened.overwrite()}
          onDiscard={() => void discard()}
        />
      )}
      <div className="min-h-0 flex-1">{props.children(opened.session, discard)}</div>
    </div>
  );
}
