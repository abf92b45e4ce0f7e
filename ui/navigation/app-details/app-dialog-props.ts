import type { AppListItem } from "#bridge/contracts/app.ts";

/** What every dialog of the page gets. Each opening mounts it anew, so it starts from the app. */
export interface AppDialogProps {
  app: AppListItem;
  open: boolean;
  close: () => void;
}
