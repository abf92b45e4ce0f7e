/*
 * Renders the one question that the file manager is asking, chosen by the dialog's `kind`. The
 * component keeps no state of its own: content, open flag and busy flag come from the manager's
 * `dialogs`, and the answers go back through its callbacks. Creating, renaming and moving share
 * one path dialog with different texts and start values.
 */
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { revealTurned } from "#ui/shared/user-input/consent-preview.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { parentFolderPath } from "../paths.ts";
import { NameConflictDialog } from "./name-conflict-dialog.tsx";
import { PathDialog } from "./path-dialog.tsx";
import type { FileManager, NameRequest } from "./use-file-manager.ts";

const defaultTitles = {
  "new-file": phrase("home:files.manager.newFile"),
  "new-folder": phrase("home:files.manager.newFolder"),
  rename: phrase("home:files.manager.rename"),
};

interface FileManagerDialogsProps {
  manager: FileManager;
  nameTitles?: Record<NameRequest["kind"], Phrase>;
}

/** The dialog in which a file operation waits for the user. */
export function FileManagerDialogs({
  manager: { dialogs },
  nameTitles = defaultTitles,
}: FileManagerDialogsProps) {
  const { t } = useTranslator("home");
  // Holds only until the first question. Closing clears `isOpen` and leaves `asked` in place.
  if (!dialogs.asked) return null;
  const { dialog, opening, isOpen } = dialogs.asked;
  const frame = { open: isOpen, onOpenChange: dialogs.close };
  switch (dialog.kind) {
    // The key remounts the dialog for each opening. Its choices are set up once from `names`, so
    // without the key a second conflict would begin with the choices of the first.
    case "conflicts":
      return (
        <NameConflictDialog
          key={opening}
          {...frame}
          names={dialog.plan.conflicts.map(({ to }) => revealTurned(fileNameOf(to)))}
          onResolve={(choices) => dialogs.resolveConflicts(dialog.plan, choices)}
        />
      );
    // Confirming is also disabled once `isOpen` is false, so that another click during the fade
    // does not send the deletion again.
    case "delete":
      return (
        <ConfirmDialog
          isOpen={isOpen}
          title={t("files.manager.deleteItem")}
          message={t("files.manager.deleteCannotUndone", {
            path: revealTurned(fileNameOf(dialog.path)),
          })}
          confirmText={t("common:delete")}
          confirmDisabled={dialogs.isBusy || !isOpen}
          onConfirm={() => dialogs.confirmDelete(dialog.path)}
          onCancel={dialogs.close}
        />
      );
    // An empty value is an answer here: it means the root of the project. Slashes at both ends are
    // cut off, so "/src/lib/" becomes "src/lib" and "/" becomes the root.
    case "move":
      return (
        <PathDialog
          key={opening}
          {...frame}
          title={t("files.manager.moveItem")}
          description={t("files.manager.destinationFolderRelativeProject")}
          field={{
            placeholder: t("files.manager.eGSrcComponents"),
            "data-testid": "file-tree-move-input",
          }}
          initialValue={parentFolderPath(dialog.path)}
          allowsEmpty
          submitLabel={t("files.manager.move")}
          onSubmit={(folder) =>
            dialogs.submitMove(dialog.path, folder.replaceAll(/^\/+|\/+$/g, ""))
          }
        />
      );
    // What remains are the kinds of `NameRequest`, which is why `dialog.kind` can index
    // `nameTitles`. A rename starts with the present name, a creation with an empty field.
    default: {
      const isRename = dialog.kind === "rename";
      return (
        <PathDialog
          key={opening}
          {...frame}
          title={t(nameTitles[dialog.kind])}
          description={
            isRename
              ? t("files.manager.enterNewNameItem")
              : t("files.manager.createIn", {
                  folder: dialog.folder || t("files.manager.root"),
                })
          }
          field={{ selectText: "file", "data-testid": "file-tree-name-input" }}
          initialValue={isRename ? fileNameOf(dialog.path) : ""}
          busy={dialogs.isBusy}
          submitLabel={isRename ? t("files.manager.rename") : t("common:create")}
          onSubmit={(name) => dialogs.submitName(dialog, name)}
        />
      );
    }
  }
}
