/*
 * Draws an app as a sidebar row that reports clicks by id, and can wrap it in a context menu whose
 * one entry asks the host for a separate window. The row is the same either way.
 */
import { ExternalLink } from "lucide-react";
import type { AppListItem as App } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { ContextMenu } from "#ui/kit/context-menu.tsx";
import { MenuItem } from "#ui/kit/menu.tsx";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { Age } from "#ui/shared/age.tsx";
import { DatedName } from "./dated-name.tsx";

interface AppListItemProps {
  app: App;
  handleAppClick: (appId: number) => void;
  /**
   * Null marks no row as active, since no app id equals it.
   */
  selectedAppId: number | null;
  /** Offers to open the app in a window of its own. */
  enableMultiWindow: boolean;
}

/** One app in the sidebar. */
export function AppListItem({
  app: { id, name, isFavorite, createdAt },
  handleAppClick,
  selectedAppId,
  enableMultiWindow,
}: AppListItemProps) {
  // Built once and used by both branches below, so the row cannot differ between them.
  const row = (
    <NavRow
      title={name}
      active={id === selectedAppId}
      data-testid={`app-list-item-${name}`}
      onClick={() => handleAppClick(id)}
    >
      <DatedName name={name} isFavorite={isFavorite} age={<Age of={createdAt} />} />
    </NavRow>
  );
  // Without the setting there is no wrapper at all, so the row gets no context menu from here.
  return enableMultiWindow ? (
    <ContextMenu menu={<OpenInNewWindow appId={id} />}>{row}</ContextMenu>
  ) : (
    row
  );
}

function OpenInNewWindow({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  // The rejection is handled here, so the click handler can drop the promise and a failure still
  // shows as a toast.
  const openWindow = () =>
    ipcClient.windowInfrastructure
      .openEntityInNewWindow({ kind: "app", id: appId })
      .catch(showError);
  return (
    <MenuItem icon={<ExternalLink />} onClick={() => void openWindow()}>
      {t("openInNewWindow")}
    </MenuItem>
  );
}
