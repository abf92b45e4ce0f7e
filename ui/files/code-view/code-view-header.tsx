/*
 * Renders the bar above the code view: refresh, a short context text, the name of the file in
 * view, the commit menu and the fullscreen switch. While a diff is shown, it adds a way back and a
 * button to edit the diff's file at the latest version. The diff, the edit action and the
 * fullscreen flag come from the parent, which also chooses the body below by them; the file open
 * in the editor is read from a shared atom.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { ArrowLeft, Maximize2, Minimize2, Pencil, RefreshCw } from "lucide-react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { revealTurned } from "#ui/shared/user-input/consent-preview.ts";
import { queryKeysForScope } from "#ui/base/data/scope-keys.ts";
import { selectedCodeFileAtom } from "#ui/base/state/panels.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { StagedFilesEditor } from "../commit/staged-files-editor.tsx";
import { fileIcon } from "../file-categories.tsx";
import type { EditLatest } from "./use-edit-latest.ts";
import type { ShownDiff } from "./use-shown-diff.ts";

interface CodeViewHeaderProps {
  app: AppDetails;
  diff: ShownDiff | null;
  editLatest: EditLatest;
  isFullscreen: boolean;
  onToggleFullscreen: () => void;
}

export function CodeViewHeader({
  app,
  diff,
  editLatest,
  isFullscreen,
  onToggleFullscreen,
}: CodeViewHeaderProps) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const openFile = useAtomValue(selectedCodeFileAtom);
  // A diff without files leaves the name out. It does not fall back to the file open in the
  // editor, which is not what the pane shows then.
  const path = diff ? diff.path : openFile?.path;
  const refresh = () => {
    // Invalidating marks the cached data of the app as stale and fetches again what is in use.
    // Nothing waits for the answers, so the button shows no progress.
    for (const queryKey of queryKeysForScope({ family: "app", appId: app.id }))
      void queryClient.invalidateQueries({ queryKey });
  };
  // For a version's diff this is false, and then neither the text nor the line between it and the
  // file name is rendered.
  const context = diff
    ? diff.versionId === null && t("preview.viewingStagedChanges")
    : t("common:fileCount", { count: app.files.length });
  return (
    <header className="flex min-h-bar shrink-0 flex-wrap items-center gap-1 border-b px-2 py-0.5 text-small text-2">
      {diff && (
        <IconButton label={t("preview.backToEditor")} onClick={() => diff.goBack()}>
          <ArrowLeft />
        </IconButton>
      )}
      <IconButton label={t("preview.refreshFiles")} onClick={refresh}>
        <RefreshCw />
      </IconButton>
      <div className="flex min-w-0 flex-1 items-center gap-2 overflow-hidden whitespace-nowrap">
        {context && <span className="max-w-full shrink-0 truncate text-3">{context}</span>}
        {context && path && <span className="h-box border-l" />}
        {path && (
          <span className="flex min-w-0 items-center gap-1.5 icon-14">
            {fileIcon(path)}
            <span className="truncate">{revealTurned(fileNameOf(path))}</span>
          </span>
        )}
      </div>
      {diff && (
        <IconButton
          label={t("preview.editLatestVersion")}
          tooltip={editLatest.disabledReason}
          data-disabled-reason={editLatest.disabledReason}
          disabled={editLatest.disabledReason !== undefined}
          onClick={editLatest.edit}
        >
          {editLatest.isBusy ? <Spinner /> : <Pencil />}
        </IconButton>
      )}
      <StagedFilesEditor appId={app.id} />
      <IconButton
        label={t(isFullscreen ? "preview.exitFullScreen" : "preview.enterFullScreen")}
        onClick={onToggleFullscreen}
      >
        {isFullscreen ? <Minimize2 /> : <Maximize2 />}
      </IconButton>
    </header>
  );
}
