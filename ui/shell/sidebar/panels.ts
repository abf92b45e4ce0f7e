export type SidebarPanel = "apps" | "settings" | "library";

const beginnings: readonly [SidebarPanel, string[]][] = [
  ["apps", ["/chat", "/apps", "/app-details", "/tasks", "/planner"]],
  ["settings", ["/settings", "/plugins", "/providers"]],
  ["library", ["/library", "/templates"]],
];

/** What the upper part of the sidebar shows on a page; null leaves it empty. */
export function sidebarPanelForPath(path: string): SidebarPanel | null {
  if (path === "/") return "apps";
  const found = beginnings.find(([, paths]) => paths.some((start) => path.startsWith(start)));
  return found?.[0] ?? null;
}

interface Place {
  panel: SidebarPanel | null;
  path: string;
  selectedAppId: number | null;
  /** The project of the chats that belong to no app. */
  defaultChatProjectId: number | undefined;
}

/** True where the chats of the selected app take the place of all projects. */
export function showsChatsPanel({
  panel,
  path,
  selectedAppId,
  defaultChatProjectId,
}: Place): boolean {
  if (panel !== "apps" || selectedAppId === null) return false;
  if (path === "/chat") return selectedAppId !== defaultChatProjectId;
  return path.startsWith("/app-details");
}
