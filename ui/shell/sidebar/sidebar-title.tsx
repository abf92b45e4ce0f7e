/*
 * Draws a heading with a back button before it. The button goes to "/", a path for which
 * sidebarPanelForPath in panels.ts returns "apps". A title too long for the row is cut off instead
 * of wrapping.
 */
import { useNavigate } from "@tanstack/react-router";
import { ArrowLeft } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Heads a panel that leads back to the projects. */
export function SidebarTitle({ children }: { children: string }) {
  const { t } = useTranslator("home");
  const navigate = useNavigate();
  return (
    <div className="mb-2 flex items-center gap-1">
      <IconButton
        label={t("shell.sidebar.backProjects")}
        onClick={() => void navigate({ to: "/" })}
      >
        <ArrowLeft />
      </IconButton>
      <h2 className="truncate font-semibold">{children}</h2>
    </div>
  );
}
