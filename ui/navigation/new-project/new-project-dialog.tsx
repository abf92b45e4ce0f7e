/*
 * Asks which kind of project to start and, for one without code, collects a name and an optional
 * folder. NewProjectDialog decides whether there is anything to ask: the code kind goes straight
 * to the home screen, the others get Content, which switches between the question and the form by
 * a flag. The form hands its trimmed name to useChatProject, which keeps the folder, does the
 * creating and calls back to close the dialog.
 */
import { useNavigate } from "@tanstack/react-router";
import { Code, FolderOpen, MessagesSquare } from "lucide-react";
import { type FormEvent, useEffect, useId, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { ChosenFolder } from "../dialogs/chosen-folder.tsx";
import { OptionButton } from "#ui/kit/option-button.tsx";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useChatProject } from "./use-chat-project.ts";

export type ProjectKind = "code" | "chat";

interface NewProjectDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Spares the user the question for the kind. */
  defaultType?: ProjectKind;
}

/** Starts an app on the home screen, or creates a codeless project here. */
export function NewProjectDialog({ open, onOpenChange, defaultType }: NewProjectDialogProps) {
  // Serves as the key of Content below: when it changes, Content is mounted anew and forgets the
  // name, the folder and the chosen kind.
  const openings = useOpenings(open);
  const navigate = useNavigate();
  // Closes before it navigates, so the dialog does not stay open over the home screen.
  const goHome = () => {
    onOpenChange(false);
    void navigate({ to: "/" });
  };
  // With the code kind there is nothing to ask, so opening the dialog amounts to going home.
  const startsApp = open && defaultType === "code";
  // Without a dependency list it runs after every render, and startsApp is the only guard. The
  // parent must therefore let onOpenChange(false) turn open to false, or each further render would
  // navigate again.
  useEffect(() => {
    if (startsApp) goHome();
  });
  // Stands after the hooks, since React needs them called in the same order on every render.
  if (defaultType === "code") return null;
  return (
    <Content
      key={openings}
      open={open}
      onOpenChange={onOpenChange}
      isChatPreset={defaultType === "chat"}
      onStartApp={goHome}
    />
  );
}

/**
 * The preset kind arrives as a flag, because the code kind never gets this far.
 */
interface ContentProps extends Omit<NewProjectDialogProps, "defaultType"> {
  isChatPreset: boolean;
  onStartApp: () => void;
}

function Content({ open, onOpenChange, isChatPreset, onStartApp }: ContentProps) {
  const { t } = useTranslator("home");
  const formId = useId();
  // The preset is just the initial value. With defaultType "chat" it starts as true, so the form
  // shows at once and offers Cancel; without a preset it starts as false, and the form offers Back
  // to the question.
  const [isChat, setChat] = useState(isChatPreset);
  const [name, setName] = useState("");
  // Called above the branch on the kind, as are the states, so going back to the question and
  // forward again keeps the name and the folder.
  const project = useChatProject({ onCreated: () => onOpenChange(false) });
  const { folder, isPicking, isCreating } = project;

  // Choosing code leaves through onStartApp; choosing chat only flips the flag, and the same
  // component renders the form next.
  if (!isChat) {
    return (
      <Dialog
        open={open}
        onOpenChange={onOpenChange}
        title={t("navigation.newProject.newProjectLabel")}
        description={t("navigation.newProject.whatKindProjectWould")}
      >
        <div className="flex flex-col gap-2">
          <OptionButton
            icon={<Code />}
            title={t("navigation.newProject.programmingProject")}
            onClick={onStartApp}
          >
            {t("navigation.newProject.buildAppOrWebsite")}
          </OptionButton>
          <OptionButton
            icon={<MessagesSquare />}
            title={t("navigation.newProject.chatProject")}
            onClick={() => setChat(true)}
          >
            {t("navigation.newProject.codelessWorkspaceNotesPlans")}
          </OptionButton>
        </div>
      </Dialog>
    );
  }

  const submit = (event: FormEvent) => {
    // Keeps the browser from loading a page for the form.
    event.preventDefault();
    // The form can also be submitted from the keyboard, so a running creation is checked here as
    // well as shown on the button. The trimmed name is what a retry is compared by, so added outer
    // spaces do not make it a different project.
    if (!isCreating) void project.create(name.trim());
  };
  // The submit button sits in the footer, outside the form element, and belongs to it through
  // formId. The name field, the folder controls and Back are disabled during creation, so what is
  // shown stays what was sent.
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t("navigation.newProject.newChatProject")}
      description={t("navigation.newProject.createCodelessWorkspacePick")}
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
            type="submit"
            form={formId}
            variant="ink"
            disabled={!name.trim()}
            busy={isCreating}
          >
            {isCreating
              ? t("navigation.newProject.creating")
              : t("navigation.newProject.createProject")}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit} className="flex flex-col gap-4">
        <Field label={t("navigation.newProject.projectName")} disabled={isCreating}>
          <TextField
            autoFocus
            size="lg"
            placeholder={t("navigation.newProject.eGResearchNotes")}
            value={name}
            onValueChange={(next) => setName(next)}
          />
        </Field>
        {folder ? (
          <ChosenFolder
            label={t("navigation.newProject.workspaceFolder")}
            path={folder}
            clearLabel={t("navigation.newProject.clear")}
            disabled={isCreating}
            onClear={project.clearFolder}
          />
        ) : (
          <div className="flex flex-col items-start gap-1">
            <span className="font-medium">{t("navigation.newProject.workspaceFolder")}</span>
            <Button
              disabled={isCreating}
              busy={isPicking}
              onClick={() => void project.pickFolder()}
            >
              {!isPicking && <FolderOpen />}
              {t("navigation.newProject.chooseFolder")}
            </Button>
            <span className="text-small text-2">
              {t("navigation.newProject.optionalIfSkippedFolder")}
            </span>
          </div>
        )}
      </form>
    </Dialog>
  );
}
