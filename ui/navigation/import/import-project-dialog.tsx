/*
 * Asks whether to import a programming project or a folder of documents, and leads on to the
 * fitting dialog. Documents are handled here: `Content` picks the folder and has the chat project
 * created. Programming projects go to `ImportAppDialog`, which is a sibling and not a child of
 * `Content`, so one closes as the other opens. With a `defaultType` the question is skipped and
 * only the dialog for that kind is rendered.
 */
import { Code, FolderOpen, MessagesSquare } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { ChosenFolder } from "../dialogs/chosen-folder.tsx";
import { OptionButton } from "#ui/kit/option-button.tsx";
import { useOpenings } from "#ui/kit/use-openings.ts";
import type { ProjectKind } from "../new-project/new-project-dialog.tsx";
import { useChatProject } from "../new-project/use-chat-project.ts";
import { ImportAppDialog } from "./import-app-dialog.tsx";
import { folderNameOf } from "#ui/shared/folder-name.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface ImportProjectDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Spares the user the question for the kind. */
  defaultType?: ProjectKind;
}

/** Imports an app, or makes a folder of documents a codeless project. */
export function ImportProjectDialog({ open, onOpenChange, defaultType }: ImportProjectDialogProps) {
  // Serves as the key of `Content`: a new value mounts it afresh, so that the kind, the name and
  // the folder of an earlier opening are gone.
  const openings = useOpenings(open);
  // Opens the app dialog once its kind was chosen. It is separate from `open`, because the
  // caller's dialog counts as closed by then.
  const [isAppChosen, setAppChosen] = useState(false);
  // With this preset the app dialog follows `open` directly, and closing it reports to the caller.
  // Otherwise it follows `isAppChosen`, and closing it only resets that.
  const isAppPreset = defaultType === "code";
  return (
    <>
      {!isAppPreset && (
        <Content
          key={openings}
          open={open}
          onOpenChange={onOpenChange}
          isChatPreset={defaultType === "chat"}
          onImportApp={() => {
            // The caller hears of the closing here, so it must keep this component mounted: the
            // app dialog that opens next is rendered by it.
            onOpenChange(false);
            setAppChosen(true);
          }}
        />
      )}
      {defaultType !== "chat" && (
        <ImportAppDialog
          isOpen={isAppPreset ? open : isAppChosen}
          onClose={() => (isAppPreset ? onOpenChange(false) : setAppChosen(false))}
        />
      )}
    </>
  );
}

interface ContentProps extends Omit<ImportProjectDialogProps, "defaultType"> {
  isChatPreset: boolean;
  onImportApp: () => void;
}

function Content({ open, onOpenChange, isChatPreset, onImportApp }: ContentProps) {
  const { t } = useTranslator("home");
  // Starts from the preset and changes with the user's choice. Going back to the question keeps a
  // chosen folder and a typed name, as both are held in this component.
  const [isChat, setChat] = useState(isChatPreset);
  // Undefined until the user types, and meanwhile the field shows the folder's name. An emptied
  // field is "" and stays empty on screen, but creating then falls back to the folder's name: for
  // "C:\notes\" both undefined and "  " give "notes".
  const [name, setName] = useState<string>();
  const project = useChatProject({ onCreated: () => onOpenChange(false) });
  const { folder, isPicking, isCreating } = project;

  // The question for the kind. A chat preset starts past it, and its footer has Cancel in place of
  // Back, so it does not get here.
  if (!isChat) {
    return (
      <Dialog
        open={open}
        onOpenChange={onOpenChange}
        title={t("navigation.import.importProject")}
        description={t("navigation.import.whatKindProjectImporting")}
      >
        <div className="flex flex-col gap-2">
          <OptionButton
            icon={<Code />}
            title={t("navigation.import.programmingProject")}
            onClick={onImportApp}
          >
            {t("navigation.import.importLocalFolderOr")}
          </OptionButton>
          <OptionButton
            icon={<MessagesSquare />}
            title={t("navigation.import.chatProject")}
            onClick={() => setChat(true)}
          >
            {t("navigation.import.linkExistingFolderAs")}
          </OptionButton>
        </div>
      </Dialog>
    );
  }

  // The dialog for a folder of documents. Going back, clearing the folder and editing the name are
  // locked during creation, as the name and folder were already handed over.
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t("navigation.import.importChatProject")}
      description={t("navigation.import.chooseFolderUseAs")}
      footer={
        <>
          {isChatPreset ? (
            <Button onClick={() => onOpenChange(false)}>{t("common:cancel")}</Button>
          ) : (
            <Button disabled={isCreating} onClick={() => setChat(false)}>
              {t("common:back")}
            </Button>
          )}
          <Button
            variant="ink"
            disabled={!folder}
            busy={isCreating}
            onClick={() => folder && void project.create(name?.trim() || folderNameOf(folder))}
          >
            {isCreating ? t("navigation.import.importing") : t("navigation.import.importProject")}
          </Button>
        </>
      }
    >
      {folder ? (
        <div className="flex flex-col gap-4">
          <ChosenFolder
            label={t("navigation.import.folder")}
            path={folder}
            clearLabel={t("navigation.import.clearFolder")}
            disabled={isCreating}
            onClear={project.clearFolder}
          />
          <Field label={t("navigation.import.projectName")} disabled={isCreating}>
            <TextField
              size="lg"
              value={name ?? folderNameOf(folder)}
              onValueChange={(next) => setName(next)}
            />
          </Field>
        </div>
      ) : (
        <Button disabled={isCreating} busy={isPicking} onClick={() => void project.pickFolder()}>
          {!isPicking && <FolderOpen />}
          {isPicking ? t("navigation.import.selecting") : t("navigation.import.chooseFolder")}
        </Button>
      )}
    </Dialog>
  );
}
