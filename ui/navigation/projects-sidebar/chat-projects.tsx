/*
 * Lists the codeless projects in a sidebar section, with buttons to create and to import one. Each
 * button sets a flag that opens its dialog; the dialogs clear it through the same setter. The rows
 * open a project through useOpenChatProject, and the highlight follows the selected app in the
 * shared atom, not a state of this section.
 */
import { useAtomValue } from "jotai";
import { Download, Folder, Plus } from "lucide-react";
import { useState } from "react";
import type { AppListItem as App } from "#bridge/contracts/app.ts";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { ImportProjectDialog } from "../import/import-project-dialog.tsx";
import { NewProjectDialog } from "../new-project/new-project-dialog.tsx";
import { NameWithStar } from "./dated-name.tsx";
import { EmptyNote } from "#ui/shell/sidebar/group-label.tsx";
import { SidebarSection, SidebarSectionAction } from "#ui/shell/sidebar/section.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useOpenChatProject } from "./use-open-chat-project.ts";

/** The projects without code. */
export function ChatProjects({ projects }: { projects: readonly App[] }) {
  // The list itself comes from the parent; this component keeps nothing but the two dialog flags.
  const { t } = useTranslator("home");
  // Codeless projects have app ids too, so one atom serves to compare them.
  const selectedAppId = useAtomValue(selectedAppIdAtom);
  const openChatProject = useOpenChatProject();
  // Passed to the dialog as both open and its setter, so the dialog can close itself after
  // creating or cancelling.
  const [isCreating, setCreating] = useState(false);
  const [isImporting, setImporting] = useState(false);
  // Both dialogs stay mounted and are governed by open. Their preset "chat" skips the question for
  // the kind in the new project dialog, as this section has already answered it. An empty list
  // draws the note and no rows.
  return (
    <SidebarSection
      id="chat-projects"
      label={t("navigation.projectsSidebar.chatProjects")}
      actions={
        <>
          <SidebarSectionAction
            title={t("navigation.projectsSidebar.newChatProject")}
            onClick={() => setCreating(true)}
          >
            <Plus />
          </SidebarSectionAction>
          <SidebarSectionAction
            title={t("navigation.projectsSidebar.importChatProject")}
            onClick={() => setImporting(true)}
          >
            <Download />
          </SidebarSectionAction>
          <NewProjectDialog open={isCreating} onOpenChange={setCreating} defaultType="chat" />
          <ImportProjectDialog open={isImporting} onOpenChange={setImporting} defaultType="chat" />
        </>
      }
    >
      {projects.length === 0 && (
        <EmptyNote>{t("navigation.projectsSidebar.noChatProjectsYet")}</EmptyNote>
      )}
      {projects.map((project) => (
        <NavRow
          key={project.id}
          icon={<Folder />}
          className="icon-14"
          active={project.id === selectedAppId}
          onClick={() => openChatProject(project.id)}
        >
          <NameWithStar {...project} />
        </NavRow>
      ))}
    </SidebarSection>
  );
}
