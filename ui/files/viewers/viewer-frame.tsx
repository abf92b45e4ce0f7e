/*
 * Gives viewers a common look: a toolbar with the file's icon, name, type and actions, and below
 * it a body that scrolls by itself. A viewer passes its file and its content, and may add
 * controls, a label or classes. The toolbar derives the rest from the file, so viewers don't have
 * to wire up the shared actions.
 */
import { Copy, ExternalLink, FolderOpen } from "lucide-react";
import type { ReactNode } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { revealTurned } from "#ui/shared/user-input/consent-preview.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { fileCategories, fileCategory } from "../file-categories.tsx";
import { fileViewerActions, type ViewedFile } from "./viewed-file.ts";

interface ToolbarProps {
  file: ViewedFile;
  /** In place of the label of the file's category. */
  fileTypeLabel?: string;
  /** The viewer's own controls. */
  right?: ReactNode;
}

/**
 * Everything but these two is passed on to the toolbar as it is.
 */
interface ViewerFrameProps extends ToolbarProps {
  className?: string;
  children: ReactNode;
}

/** A viewer's body under the toolbar that all viewers share. */
export function ViewerFrame({ className, children, ...toolbar }: ViewerFrameProps) {
  // The body is `relative`, so a viewer can pin its own controls to a corner of it, as the image
  // viewer does. `min-h-0` lets it shrink below its content and scroll, where otherwise the whole
  // frame would grow.
  return (
    <div className={cn("flex h-full min-w-0 flex-col bg-paper", className)}>
      <FileViewerToolbar {...toolbar} />
      <div className="relative min-h-0 flex-1 overflow-auto">{children}</div>
    </div>
  );
}

/**
 * The header is a size container: the type label hides by the width of the toolbar, not of the
 * window, so a narrow pane drops it too.
 */
function FileViewerToolbar({ file, fileTypeLabel, right }: ToolbarProps) {
  const { t } = useTranslator("home");
  const { label, icon } = fileCategories[fileCategory(file.filePath)];
  // Copying works without the app's folder and then takes the path in the project. Revealing needs
  // the folder.
  const { openExternally, revealInFolder, copyPath } = fileViewerActions(file);
  return (
    <header className="@container flex min-h-bar shrink-0 flex-wrap items-center gap-1.5 border-b py-1 pr-2 pl-3">
      <span className="text-3 icon-14">{icon}</span>
      <span className="max-w-fit flex-1 basis-12 truncate font-mono text-code">
        {revealTurned(fileNameOf(file.filePath))}
      </span>
      <Badge className="uppercase @max-lg:hidden">{fileTypeLabel ?? t(label)}</Badge>
      <div className="ml-auto flex flex-wrap items-center justify-end gap-1">
        {right}
        <IconButton size="sm" label={t("preview.openExternally")} onClick={openExternally}>
          <ExternalLink />
        </IconButton>
        {revealInFolder && (
          <IconButton size="sm" label={t("preview.revealInFolder")} onClick={revealInFolder}>
            <FolderOpen />
          </IconButton>
        )}
        <IconButton size="sm" label={t("preview.copyPath")} onClick={copyPath}>
          <Copy />
        </IconButton>
      </div>
    </header>
  );
}
