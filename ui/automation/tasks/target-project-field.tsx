import { X } from "lucide-react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Field } from "#ui/kit/field.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Select } from "#ui/kit/select.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useAction } from "../use-action.ts";
import { noProject, projectOption, useProjects } from "../use-projects.ts";

interface TargetProjectFieldProps {
  projectId: number;
  onChange: (projectId: number) => void;
}

export function TargetProjectField({ projectId, onChange }: TargetProjectFieldProps) {
  const projects = useProjects();
  const target = projects.find(({ id }) => id === projectId);
  const groupOf = (label: string, type: AppListItem["type"]) => {
    const options = projects.filter((project) => project.type === type).map(projectOption);
    return options.length > 0 ? [{ label, options }] : [];
  };
  return (
    <div className="flex flex-col gap-2">
      <Field label="Target project">
        <Select
          size="lg"
          value={projectId}
          onValueChange={onChange}
          options={[
            { value: noProject, label: "Default chat project" },
            ...groupOf("Code projects", "app"),
            ...groupOf("Codeless projects", "chat"),
          ]}
        />
      </Field>
      {target?.type === "chat" && <WorkspaceFolder project={target} />}
    </div>
  );
}

/** The folder belongs to the project, not to the task, so it is saved at once. */
function WorkspaceFolder({ project }: { project: AppListItem }) {
  const { refreshApps } = useApps();
  async function setDirectory(directory: string | null): Promise<void> {
    await ipcClient.chatProject.setDirectory({ projectId: project.id, directory });
    await refreshApps();
  }
  async function chooseDirectory(): Promise<void> {
    const { path, canceled } = await ipcClient.chatProject.pickDirectory();
    if (path && !canceled) await setDirectory(path);
  }
  const choose = useAction<void, void>(chooseDirectory, { failure: "Failed to choose directory" });
  const clear = useAction(setDirectory, { failure: "Failed to clear directory" });
  return (
    <Card variant="sunken" className="flex items-center gap-3 px-3 py-2">
      <div className="min-w-0 flex-1">
        <div className="font-medium">Workspace folder</div>
        <p className="text-small text-2">Read & write Markdown docs here for context.</p>
        {project.directory && (
          <p className="font-mono text-micro wrap-anywhere text-3">{project.directory}</p>
        )}
      </div>
      {project.directory ? (
        <IconButton
          size="sm"
          label="Clear folder"
          disabled={clear.isPending}
          onClick={() => clear.mutate(null)}
        >
          <X />
        </IconButton>
      ) : (
        <Button size="sm" busy={choose.isPending} onClick={() => choose.mutate()}>
          Choose folder
        </Button>
      )}
    </Card>
  );
}
