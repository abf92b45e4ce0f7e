import type { AppListItem } from "#bridge/contracts/app.ts";

/** What every dialog of the page gets. Each opening mounts it anew, so it starts from the app. */
export interface AppDialogProps {
  app: AppListItem;
  open: boolean;
  /**
   * Also for the user while the work goes on: it may wait for a command of the agent, which he can only stop in
   * the chat.
   */
  close: () => void;
}
