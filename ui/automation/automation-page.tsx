import { Plus } from "lucide-react";
import { useState } from "react";
import type { ScheduledTask } from "#bridge/contracts/task.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#ui/kit/tabs.tsx";
import { MissionsTab } from "./missions/missions-tab.tsx";
import { NewMissionDialog, useMissionForm } from "./missions/new-mission-dialog.tsx";
import { useMissionList } from "./missions/use-missions.ts";
import { ScheduledTaskDialog } from "./tasks/scheduled-task-dialog.tsx";
import { TasksTab } from "./tasks/tasks-tab.tsx";
import { useTaskPage } from "./tasks/use-tasks.ts";
import { useDialogSubject } from "./use-dialog-subject.ts";
import { noProject, projectOption, useProjects } from "./use-projects.ts";

const tabs = {
  missions: {
    title: "Autonomous Missions",
    badge: "Hivecore Hierarchy",
    description:
      "Goal-driven missions with Lead Strategist managers, specialized workers, consensus memory, and mobile approvals.",
    create: "New Mission",
  },
  tasks: {
    title: "Scheduled Tasks",
    badge: "Automation",
    description: "Saved prompts that run on a schedule or on demand, in a chat.",
    create: "New Task",
  },
};

/** Work that agents do unattended: missions and scheduled tasks. */
export function AutomationPage() {
  const [tab, setTab] = useState<keyof typeof tabs>("missions");
  const [projectId, setProjectId] = useState(noProject);
  const projects = useProjects();
  const missions = useMissionList(projectId || undefined, { poll: tab === "missions" });
  const taskPage = useTaskPage();
  const missionForm = useMissionForm();
  const taskDialog = useDialogSubject<ScheduledTask | undefined>();
  const { title, badge, description, create } = tabs[tab];

  const newMission = () => missionForm.openFor(projectId);
  return (
    <Page width="home" className="pt-4">
      <PageHeader
        title={title}
        status={<Badge>{badge}</Badge>}
        description={description}
        className="mb-3"
      />
      <Tabs value={tab} onValueChange={setTab}>
        <div className="mb-4 flex flex-wrap items-end justify-between gap-x-4 border-b">
          <TabList aria-label="Automation" className="-mb-px">
            <Tab value="missions">{`Missions (${missions.data?.length ?? 0})`}</Tab>
            <Tab value="tasks">{`Scheduled Tasks (${taskPage.tasks.length})`}</Tab>
          </TabList>
          <div className="flex gap-2 py-1.5">
            <Select
              aria-label="Project"
              className="w-menu"
              value={projectId}
              onValueChange={setProjectId}
              options={[
                { value: noProject, label: "All projects" },
                ...projects.map(projectOption),
              ]}
            />
            <Button
              variant="ink"
              onClick={tab === "missions" ? newMission : () => taskDialog.show(undefined)}
            >
              <Plus />
              {create}
            </Button>
          </div>
        </div>
        <TabPanel value="missions">
          <MissionsTab list={missions} onCreate={newMission} />
        </TabPanel>
        <TabPanel value="tasks" keepMounted>
          <TasksTab taskPage={taskPage} onEdit={taskDialog.show} />
        </TabPanel>
      </Tabs>
      <NewMissionDialog state={missionForm} />
      <ScheduledTaskDialog
        {...taskDialog.props}
        task={taskDialog.subject}
        onCreated={() => taskPage.setPage(1)}
      />
    </Page>
  );
}
