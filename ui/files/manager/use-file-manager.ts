/*
 * Holds the state behind a tree's file operations: the clipboard, the current question and the
 * folders created here. An action fills the clipboard, asks a question or starts a transfer, and
 * the answers run one of three mutations, for naming, deleting and transferring. A transfer is
 * planned first and turns into a question if a destination is taken. Whatever moves or disappears
 * is reported through `reportMoved`, which also updates the folder list.
 */
import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import type { FileOperationResult } from "#bridge/contracts/file-manager.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError, showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { useAssertSaved } from "../editor/edit-states.ts";
import { showFailure } from "../path-actions.ts";
import { joinRelativePath, parentFolderPath } from "../paths.ts";
import {
  type ConflictChoice,
  type FileTransfer,
  planTransfers,
  resolveConflicts,
  runTransfers,
  transferInto,
  type TransferPlan,
} from "./transfers.ts";

/**
 * `folder` is the parent to which the typed name is joined; for a rename, `path` is the full path
 * before it.
 */
export type NameRequest =
  | { kind: "new-file" | "new-folder"; folder: string }
  | { kind: "rename"; folder: string; path: string };

type FileDialog =
  | NameRequest
  | { kind: "delete"; path: string }
  | { kind: "move"; path: string }
  | { kind: "conflicts"; plan: TransferPlan };

interface FileManagerOptions {
  appId: number;
  existingPaths: readonly string[];
  /** Else the user would type into the file that was open before. */
  onFileCreated: (path: string) => void;
  /** After a rename, move or deletion. `isGone` also holds for what lay in a folder that went. */
  onMoved: (isGone: (path: string) => boolean) => void;
}

export type FileManager = ReturnType<typeof useFileManager>;

/**
 * The file operations of a tree; `FileManagerDialogs` renders the questions that they ask. The
 * host announces each change, which refreshes the list of files.
 */
export function useFileManager({
  appId,
  existingPaths,
  onFileCreated,
  onMoved,
}: FileManagerOptions) {
  const { t } = useTranslator("home");
  const [clipboard, setClipboard] = useState<{ kind: "copy" | "move"; path: string } | null>(null);
  // A dialog keeps its content while it fades out; `opening` gives the next one fresh fields.
  const [asked, setAsked] = useState<{ dialog: FileDialog; opening: number; isOpen: boolean }>();
  // The count goes up with each question and is kept on closing, so two openings in a row differ
  // even if they ask the same.
  const ask = (dialog: FileDialog) =>
    setAsked((last) => ({ dialog, opening: (last?.opening ?? 0) + 1, isOpen: true }));
  const closeDialog = () => setAsked((last) => last && { ...last, isOpen: false });

  /** Those that were made here: while they are empty, no list of files tells of them. */
  const [newFolders, setNewFolders] = useState<readonly string[]>([]);
  const reportMoved = (paths: string[]) => {
    // The slash on both sides makes a folder match itself and its content, but no neighbour: for
    // "src", "src/a.ts" is gone and "src2/a.ts" is not. An empty `paths` matches nothing.
    const isGone = (path: string) => paths.some((moved) => `${path}/`.startsWith(`${moved}/`));
    setNewFolders((folders) => folders.filter((folder) => !isGone(folder)));
    onMoved(isGone);
  };

  const assertSaved = useAssertSaved(appId);
  const naming = useMutation({
    async mutationFn({ request, name }: { request: NameRequest; name: string }) {
      const path = joinRelativePath(request.folder, name);
      // An unchanged name counts as success and closes the dialog. Further down, the item would be
      // found in `existingPaths` and be refused as its own duplicate.
      if (request.kind === "rename" && request.path === path) return;
      if (existingPaths.includes(path)) throw new Error(t("files.manager.alreadyExists", { name }));
      if (request.kind === "rename") {
        // Has to come before the request: if it throws, nothing has been moved yet.
        assertSaved(request.path);
        const entries = [{ from: request.path, to: path, overwrite: false }];
        assertDone(
          await ipcClient.fileManager.movePaths({ appId, entries }),
          t("files.manager.renameFailed"),
        );
        reportMoved([request.path]);
        // `newFolders` is the list from the render that this function closed over, so it still has
        // the old path although `reportMoved` has just removed it. The updater adds the new path
        // to the filtered list.
        if (newFolders.includes(request.path)) setNewFolders((folders) => [...folders, path]);
      } else {
        const { createFile, createFolder } = ipcClient.fileManager;
        const isFile = request.kind === "new-file";
        await (isFile ? createFile : createFolder)({ appId, path });
        if (isFile) onFileCreated(path);
        else setNewFolders((folders) => [...folders, path]);
      }
    },
    onSuccess: closeDialog,
    onError: showFailure,
  });

  const deletion = useMutation({
    async mutationFn(path: string) {
      // The request can resolve with a failed result. Turning that into an error keeps the dialog
      // open and prevents the path from being reported as gone.
      assertDone(
        await ipcClient.fileManager.deletePaths({ appId, paths: [path] }),
        t("files.manager.deleteFailed"),
      );
      reportMoved([path]);
    },
    onSuccess: closeDialog,
    onError: showFailure,
  });

  const transfer = useMutation({
    async mutationFn(transfers: FileTransfer[]) {
      // Goes through all sources before anything is sent, so a single one that throws stops the
      // whole batch. Imports are left out, as they come from outside the project.
      for (const { kind, from } of transfers) if (kind !== "import") assertSaved(from);
      return runTransfers(appId, transfers);
    },
    // Partial failures arrive here too, since `runTransfers` returns them instead of throwing. The
    // moves that did succeed are therefore reported before the error is shown.
    onSuccess({ done, failure, warnings }) {
      const imported = done.filter(({ kind }) => kind === "import").length;
      const moved = done.filter(({ kind }) => kind === "move").map(({ from }) => from);
      reportMoved(moved);
      for (const warning of warnings) showWarning(warning);
      // A failure takes precedence over the success message and leaves the clipboard as it is.
      // After a finished move, a cut path is dropped because nothing lies there any more, while a
      // copied one can be pasted again.
      if (failure !== undefined) showError(failure);
      else if (imported > 0) showSuccess(t("files.manager.imported", { count: imported }));
      else if (moved.length > 0) setClipboard((held) => (held?.kind === "move" ? null : held));
    },
    onError: showFailure,
  });

  // The plan may be empty, as when a cut file is pasted into its own folder; the mutation then
  // runs without sending a request.
  const startTransfers = (batch: FileTransfer[]) => {
    const plan = planTransfers(batch, existingPaths);
    if (plan.conflicts.length > 0) ask({ kind: "conflicts", plan });
    else transfer.mutate(plan.transfers);
  };

  return {
    newFolders,
    canPaste: clipboard !== null,
    actions: {
      newFile: (folder: string) => ask({ kind: "new-file", folder }),
      newFolder: (folder: string) => ask({ kind: "new-folder", folder }),
      rename: (path: string) => ask({ kind: "rename", folder: parentFolderPath(path), path }),
      delete: (path: string) => ask({ kind: "delete", path }),
      moveTo: (path: string) => ask({ kind: "move", path }),
      copy: (path: string) => setClipboard({ kind: "copy", path }),
      cut: (path: string) => setClipboard({ kind: "move", path }),
      paste(folder: string) {
        if (clipboard) startTransfers([transferInto(folder, clipboard.kind, clipboard.path)]);
      },
      drop: (files: File[], folder: string) =>
        startTransfers(files.flatMap((file) => importOf(file, folder))),
    },
    dialogs: {
      asked,
      isBusy: naming.isPending || deletion.isPending,
      close: closeDialog,
      submitName: (request: NameRequest, name: string) => naming.mutate({ request, name }),
      confirmDelete: (path: string) => deletion.mutate(path),
      submitMove(path: string, folder: string) {
        // Closing must come first: `startTransfers` may ask about a conflict, and closing after it
        // would shut that new question at once.
        closeDialog();
        startTransfers([transferInto(folder, "move", path)]);
      },
      resolveConflicts(plan: TransferPlan, choices: ConflictChoice[]) {
        closeDialog();
        transfer.mutate(resolveConflicts(plan, choices));
      },
    },
  };
}

/**
 * One failed result is enough to throw, and the mutations hand the error to `onError`.
 */
function assertDone({ results }: { results: FileOperationResult[] }, otherwise: string): void {
  const failed = results.find(({ ok }) => !ok);
  if (failed) throw new Error(failed.error ?? otherwise);
}

/**
 * Returns a list so that `flatMap` can drop a file without a path while the rest of the batch goes
 * on. If there is no `hostBridge`, each file ends in the error message.
 */
function importOf(file: File, folder: string): FileTransfer[] {
  const path = globalThis.hostBridge?.filePaths.getPathForFile(file);
  if (path) return [transferInto(folder, "import", path, file.name)];
  showError(phrase("home:files.manager.couldNotResolvePath", { name: file.name }));
  return [];
}
