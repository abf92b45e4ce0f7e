/*
 * Lets the user pick the project for a task and, if that is a chat project, its workspace folder
 * too. The two take different ways: the picked project is only reported through onChange and waits
 * for the form to be saved, while a folder goes to the host at once. The new folder then comes
 * back through the refreshed app list, from which the field takes its projects.
 */
import { X } from "lucide-react";
import { useState } from "react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Select } from "#ui/kit/select.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAction } from "../use-action.ts";
import { noProject, projectOption, useProjects } from "../use-projects.ts";

interface TargetProjectFieldProps {
  /** Null until the user has chosen. */
  projectId: number | null;
  /**
   * Takes no null: once a project has been chosen, the user can switch to another but not return
   * to having none chosen.
   */
  onChange: (projectId: number) => void;
}

export function TargetProjectField({ projectId, onChange }: TargetProjectFieldProps) {
  const { t } = useTranslator("home");
  const projects = useProjects();
  // Null matches no project, so no folder is offered before the user has chosen.
  const target = projects.find(({ id }) => id === projectId);
  // Returns a list of one group or of none, so that spreading it leaves out the heading of an
  // empty group. Without any chat projects, only the default entry and the code projects remain.
  const groupOf = (label: string, type: AppListItem["type"]) => {
    const options = projects.filter((project) => project.type === type).map(projectOption);
    return options.length > 0 ? [{ label, options }] : [];
  };
  return (
    <div className="flex flex-col gap-2">
      <Field label={t("automation.tasks.targetProject")}>
        <Select
          size="lg"
          placeholder={t("files.tree.selectProject")}
          value={projectId}
          onValueChange={onChange}
          options={[
            { value: noProject, label: t("automation.tasks.defaultChatProject") },
            ...groupOf(t("automation.tasks.codeProjects"), "app"),
            ...groupOf(t("automation.tasks.codelessProjects"), "chat"),
          ]}
        />
      </Field>
      {target?.type === "chat" && <WorkspaceFolder project={target} />}
    </div>
  );
}

/** The folder belongs to the project, not to the task, so it is saved at once, and the user is asked before. */
function WorkspaceFolder({ project }: { project: AppListItem }) {
  const { t } = useTranslator("home");
  const { refreshApps } = useApps();
  const [isAsking, setAsking] = useState(false);
  // Null removes the folder. The refresh has to come after the write, or the list would still hold
  // the old folder. Both are awaited, so the action stays pending until the new list is there, and
  // an error in either step counts as its failure.
  async function setDirectory(directory: string | null): Promise<void> {
    await ipcClient.chatProject.setDirectory({ projectId: project.id, directory });
    await refreshApps();
  }
  async function chooseDirectory(): Promise<void> {
    const { path, canceled } = await ipcClient.chatProject.pickDirectory();
    // Closing the picker without a choice is no error: nothing is written and no message appears.
    if (path && !canceled) await setDirectory(path);
  }
  const choose = useAction<void, void>(chooseDirectory, {
    failure: t("automation.tasks.failedChooseDirectory"),
  });
  const clear = useAction(setDirectory, { failure: t("automation.tasks.failedClearDirectory") });
  // Whether a folder is set decides this label, the button's form and what confirm does. A set
  // folder can only be cleared, so replacing it takes two steps: clear it, then choose another.
  const change = project.directory
    ? t("automation.tasks.clearFolder")
    : t("automation.tasks.chooseFolder");
  // The question is closed first, so that it doesn't stay open behind the folder picker. Progress
  // then shows on the card's button, which is busy or disabled while its action runs.
  function confirm(): void {
    setAsking(false);
    if (project.directory) clear.mutate(null);
    else choose.mutate();
  }
  // The question names resolvedPath, or path if that is missing, and not directory, which is empty
  // until a folder has been chosen.
  return (
    <Card variant="sunken" className="flex items-center gap-3 px-3 py-2">
      <div className="min-w-0 flex-1">
        <div className="font-medium">{t("automation.tasks.workspaceFolder")}</div>
        <p className="text-small text-2">{t("automation.tasks.readWriteMarkdownDocs")}</p>
        {project.directory && (
          <p className="font-mono text-micro wrap-anywhere text-3">{project.directory}</p>
        )}
      </div>
      {project.directory ? (
        <IconButton
          size="sm"
          label={change}
          disabled={clear.isPending}
          onClick={() => setAsking(true)}
        >
          <X />
        </IconButton>
      ) : (
        <Button size="sm" busy={choose.isPending} onClick={() => setAsking(true)}>
          {change}
        </Button>
      )}
      <ConfirmDialog
        isOpen={isAsking}
        title={t("automation.tasks.changeProjectFolder", { project: project.name })}
        message={t("automation.tasks.folderOfWholeProject", {
          folder: project.resolvedPath ?? project.path,
        })}
        confirmText={change}
        onConfirm={confirm}
        onCancel={() => setAsking(false)}
      />
    </Card>
  );
}
