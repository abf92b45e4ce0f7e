/*
 * Shows search results as one flat list: apps first, then codeless projects, then chats. Apps open
 * through the parent's callback, codeless projects through their own hook, and chats bring their
 * own selection and menu.
 */
import { Folder } from "lucide-react";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { EmptyNote } from "#ui/shell/sidebar/group-label.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { LooseChatRows } from "./loose-chats.tsx";
import type { FoundProjects as Found } from "./sort-projects.ts";
import { useOpenChatProject } from "./use-open-chat-project.ts";

interface FoundProjectsProps {
  found: Found;
  onOpenApp: (appId: number) => void;
}

/** What a search has found, in place of all sections. */
export function FoundProjects({
  found: { codeApps, chatProjects, chats },
  onOpenApp,
}: FoundProjectsProps) {
  const { t } = useTranslator("home");
  // Called before the early return below, as hooks must run on every render.
  const openChatProject = useOpenChatProject();
  // The note needs all three lists to be empty; a single chat, 0 + 0 + 1, is enough to draw the
  // list.
  if (codeApps.length + chatProjects.length + chats.length === 0)
    return <EmptyNote>{t("navigation.projectsSidebar.noResults")}</EmptyNote>;
  return (
    <>
      {codeApps.map(({ id, name }) => (
        <NavRow key={id} onClick={() => onOpenApp(id)}>
          {name}
        </NavRow>
      ))}
      {chatProjects.map(({ id, name }) => (
        <NavRow key={id} icon={<Folder />} className="icon-14" onClick={() => openChatProject(id)}>
          {name}
        </NavRow>
      ))}
      <LooseChatRows chats={chats} />
    </>
  );
}
