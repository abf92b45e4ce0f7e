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
  const openings = useOpenings(open);
  const navigate = useNavigate();
  const goHome = () => {
    onOpenChange(false);
    void navigate({ to: "/" });
  };
  const startsApp = open && defaultType === "code";
  useEffect(() => {
    if (startsApp) goHome();
  });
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

interface ContentProps extends Omit<NewProjectDialogProps, "defaultType"> {
  isChatPreset: boolean;
  onStartApp: () => void;
}

function Content({ open, onOpenChange, isChatPreset, onStartApp }: ContentProps) {
  const formId = useId();
  const [isChat, setChat] = useState(isChatPreset);
  const [name, setName] = useState("");
  const project = useChatProject({ onCreated: () => onOpenChange(false) });
  const { folder, isPicking, isCreating } = project;

  if (!isChat) {
    return (
      <Dialog
        open={open}
        onOpenChange={onOpenChange}
        title="New project"
        description="What kind of project would you like to create?"
      >
        <div className="flex flex-col gap-2">
          <OptionButton icon={<Code />} title="Programming project" onClick={onStartApp}>
            Build an app or website with code and a live preview.
          </OptionButton>
          <OptionButton
            icon={<MessagesSquare />}
            title="Chat project"
            onClick={() => setChat(true)}
          >
            A codeless workspace for notes, plans, and documents.
          </OptionButton>
        </div>
      </Dialog>
    );
  }

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!isCreating) void project.create(name.trim());
  };
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title="New chat project"
      description="Create a codeless workspace. Pick a folder for your documents, or leave it empty to use your Morvint Studio workspaces folder."
      footer={
        <>
          {isChatPreset ? (
            <Button onClick={() => onOpenChange(false)}>Cancel</Button>
          ) : (
            <Button disabled={isCreating} onClick={() => setChat(false)}>
              Back
            </Button>
          )}
          <Button
            type="submit"
            form={formId}
            variant="ink"
            disabled={!name.trim()}
            busy={isCreating}
          >
            {isCreating ? "Creating…" : "Create project"}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit} className="flex flex-col gap-4">
        <Field label="Project name" disabled={isCreating}>
          <TextField
            autoFocus
            size="lg"
            placeholder="e.g. Research notes"
            value={name}
            onValueChange={(next) => setName(next)}
          />
        </Field>
        {folder ? (
          <ChosenFolder
            label="Workspace folder"
            path={folder}
            clearLabel="Clear"
            disabled={isCreating}
            onClear={project.clearFolder}
          />
        ) : (
          <div className="flex flex-col items-start gap-1">
            <span className="font-medium">Workspace folder</span>
            <Button
              disabled={isCreating}
              busy={isPicking}
              onClick={() => void project.pickFolder()}
            >
              {!isPicking && <FolderOpen />}
              Choose folder
            </Button>
            <span className="text-small text-2">
              Optional. If skipped, a folder will be created under ~/Morvint
              Studio/Projects/Workspaces.
            </span>
          </div>
        )}
      </form>
    </Dialog>
  );
}
