/*
 * Holds the state of the automation page and deals it out to the tabs, the header and the dialogs.
 * The open tab picks the header's texts and what the create button does. The project filter goes
 * to the mission list and the mission form, while the tasks are loaded without it. Both lists are
 * loaded here, above the tabs, so each tab can show its number while the other is open.
 */
import { Plus } from "lucide-react";
import { useState } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#ui/kit/tabs.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { MissionsTab } from "./missions/missions-tab.tsx";
import { NewMissionDialog } from "./missions/new-mission-dialog.tsx";
import { useMissionList } from "./missions/use-missions.ts";
import { ScheduledTaskDialog } from "./tasks/scheduled-task-dialog.tsx";
import { TasksTab } from "./tasks/tasks-tab.tsx";
import { useTaskDialog } from "./tasks/use-task-dialog.ts";
import { useTaskPage } from "./tasks/use-tasks.ts";
import { noProject, projectOption, useProjects } from "./use-projects.ts";

/**
 * Built once when the module loads, so it holds phrases that `t` translates at each render. Its
 * keys also form the type of `tab`, so a further tab needs an entry here.
 */
const tabs = {
  missions: {
    title: phrase("home:automation.autonomousMissions"),
    badge: phrase("home:automation.hivecoreHierarchy"),
    description: phrase("home:automation.goalDrivenMissionsWith"),
    create: phrase("home:automation.newMission"),
  },
  tasks: {
    title: phrase("home:automation.scheduledTasks"),
    badge: phrase("home:automation.automation"),
    description: phrase("home:automation.savedPromptsRunOn"),
    create: phrase("home:automation.newTask"),
  },
};

/** The number of what is still loading, or could not be loaded. */
const notKnown = "…";

/** Work that agents do unattended: missions and scheduled tasks. */
export function AutomationPage() {
  const { t } = useTranslator("home");
  const [tab, setTab] = useState<keyof typeof tabs>("missions");
  // `noProject` is the value of the choice "all projects", so the page starts unfiltered.
  const [projectId, setProjectId] = useState(noProject);
  const projects = useProjects();
  // An empty id becomes undefined, which means no filter. Polling is on only while the missions
  // tab is open, but the list stays here for the number in its tab.
  const missions = useMissionList(projectId || undefined, { poll: tab === "missions" });
  // One page of tasks, so the number in the tab is that of the page: with 11 tasks and pages of
  // ten it says 10. After a task is created the page goes back to 1.
  const taskPage = useTaskPage();
  // Only this flag changes when the form closes. The dialog itself stays rendered, so what was
  // typed can still be there when it opens again.
  const [isMissionFormOpen, setMissionFormOpen] = useState(false);
  // Is given the loaded tasks so that an open dialog can take in changes made elsewhere. Calling
  // `show` with undefined opens it for a new task, with a task for editing that one.
  const taskDialog = useTaskDialog(taskPage.tasks);
  const { title, badge, description, create } = tabs[tab];

  // Shared by the create button in the header and the missions tab, so both open the same form.
  const newMission = () => setMissionFormOpen(true);
  return (
    <Page width="home">
      <PageHeader
        title={t(title)}
        status={<Badge>{t(badge)}</Badge>}
        description={t(description)}
        className="mb-3"
      />
      <Tabs value={tab} onValueChange={setTab}>
        <div className="mb-4 flex flex-wrap-reverse items-start justify-between gap-x-4 border-b">
          <TabList aria-label={t("automation.automation")} className="-mb-px">
            <Tab value="missions">
              {t("automation.missionsTab", { number: missions.data?.length ?? notKnown })}
            </Tab>
            <Tab value="tasks">
              {t("automation.tasksTab", { number: taskPage.tasks?.length ?? notKnown })}
            </Tab>
          </TabList>
          <div className="flex gap-2 py-1.5">
            <Select
              aria-label={t("automation.project")}
              className="w-menu"
              value={projectId}
              onValueChange={setProjectId}
              options={[
                { value: noProject, label: t("automation.allProjects") },
                ...projects.map(projectOption),
              ]}
            />
            <Button
              variant="ink"
              onClick={tab === "missions" ? newMission : () => taskDialog.show(undefined)}
            >
              <Plus />
              {t(create)}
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
      <NewMissionDialog
        open={isMissionFormOpen}
        onOpenChange={setMissionFormOpen}
        projectId={projectId}
      />
      <ScheduledTaskDialog
        {...taskDialog.props}
        task={taskDialog.subject}
        onCreated={() => taskPage.setPage(1)}
      />
    </Page>
  );
}
