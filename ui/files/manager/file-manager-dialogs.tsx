import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { parentFolderPath } from "../paths.ts";
import { NameConflictDialog } from "./name-conflict-dialog.tsx";
import { PathDialog } from "./path-dialog.tsx";
import type { FileManager, NameRequest } from "./use-file-manager.ts";

const defaultTitles = { "new-file": "New file", "new-folder": "New folder", rename: "Rename" };

interface FileManagerDialogsProps {
  manager: FileManager;
  nameTitles?: Record<NameRequest["kind"], string>;
}

/** The dialog in which a file operation waits for the user. */
export function FileManagerDialogs({
  manager: { dialogs },
  nameTitles = defaultTitles,
}: FileManagerDialogsProps) {
  if (!dialogs.asked) return null;
  const { dialog, opening, isOpen } = dialogs.asked;
  const frame = { open: isOpen, onOpenChange: dialogs.close };
  switch (dialog.kind) {
    case "conflicts":
      return (
        <NameConflictDialog
          key={opening}
          {...frame}
          names={dialog.plan.conflicts.map(({ to }) => fileNameOf(to))}
          onResolve={(choices) => dialogs.resolveConflicts(dialog.plan, choices)}
        />
      );
    case "delete":
      return (
        <ConfirmDialog
          isOpen={isOpen}
          title="Delete item"
          message={`Delete "${fileNameOf(dialog.path)}"? This cannot be undone.`}
          confirmText="Delete"
          confirmDisabled={dialogs.isBusy || !isOpen}
          onConfirm={() => dialogs.confirmDelete(dialog.path)}
          onCancel={dialogs.close}
        />
      );
    case "move":
      return (
        <PathDialog
          key={opening}
          {...frame}
          title="Move item"
          description="Destination folder, relative to the project root (empty = root)."
          field={{ placeholder: "e.g. src/components", "data-testid": "file-tree-move-input" }}
          initialValue={parentFolderPath(dialog.path)}
          allowsEmpty
          submitLabel="Move"
          onSubmit={(folder) =>
            dialogs.submitMove(dialog.path, folder.replaceAll(/^\/+|\/+$/g, ""))
          }
        />
      );
    default: {
      const isRename = dialog.kind === "rename";
      return (
        <PathDialog
          key={opening}
          {...frame}
          title={nameTitles[dialog.kind]}
          description={
            isRename ? "Enter a new name for this item." : `Create in "${dialog.folder || "root"}"`
          }
          field={{ "data-testid": "file-tree-name-input" }}
          initialValue={isRename ? fileNameOf(dialog.path) : ""}
          busy={dialogs.isBusy}
          submitLabel={isRename ? "Rename" : "Create"}
          onSubmit={(name) => dialogs.submitName(dialog, name)}
        />
      );
    }
  }
}
