/*
 * Picks the dialog that belongs to a name and hands it the app, the open state and the way to
 * close.
 */
import type { AppDialogProps } from "./app-dialog-props.ts";
import { CopyAppDialog } from "./copy-app-dialog.tsx";
import { DeleteAppDialog } from "./delete-app-dialog.tsx";
import { MoveAppDialog } from "./move-app-dialog.tsx";
import { RenameAppDialog } from "./rename-app-dialog.tsx";
import { RenameFolderDialog } from "./rename-folder-dialog.tsx";

/**
 * The names that the header may ask for are derived from these keys, so a new dialog needs just an
 * entry here.
 */
const dialogs = {
  rename: RenameAppDialog,
  renameFolder: RenameFolderDialog,
  move: MoveAppDialog,
  copy: CopyAppDialog,
  delete: DeleteAppDialog,
};

export type AppDialogName = keyof typeof dialogs;

/** The dialog of one thing that can be done with an app. */
export function AppDialog({ name, ...props }: AppDialogProps & { name: AppDialogName }) {
  const NamedDialog = dialogs[name];
  return <NamedDialog {...props} />;
}
