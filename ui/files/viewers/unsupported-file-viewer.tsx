/*
 * Stands in for files that can't be rendered: it names the file, says what kind can't be shown,
 * and offers the ways out of the app. The category of the path supplies both the icon and the
 * wording. The actions are the same ones the toolbar above it has.
 */
import { Button } from "#ui/kit/button.tsx";
import { Tile } from "#ui/kit/tile.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { revealTurned } from "#ui/shared/user-input/consent-preview.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { fileCategories, fileCategory } from "../file-categories.tsx";
import { PaneNotice } from "../pane-notice.tsx";
import { fileViewerActions, type ViewedFile } from "./viewed-file.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

/**
 * `reason` is taken out first, so that `file` holds just what the frame and the actions expect. It
 * appears as a last line, and an empty one is left out.
 */
export function UnsupportedFileViewer({ reason, ...file }: ViewedFile & { reason?: string }) {
  const { t } = useTranslator("home");
  const category = fileCategory(file.filePath);
  const { label, icon } = fileCategories[category];
  // `revealInFolder` is null until the app's folder is known, and its button is then missing.
  const { openExternally, revealInFolder } = fileViewerActions(file);
  return (
    <ViewerFrame file={file}>
      <PaneNotice
        icon={<Tile className="size-tall icon-20">{icon}</Tile>}
        actions={
          <>
            <Button size="sm" variant="ink" onClick={openExternally}>
              {t("preview.openExternally")}
            </Button>
            {revealInFolder && (
              <Button size="sm" onClick={revealInFolder}>
                {t("preview.revealInFolder")}
              </Button>
            )}
          </>
        }
      >
        <p className="mb-1 font-mono text-code text-1">{revealTurned(fileNameOf(file.filePath))}</p>
        {category === "code"
          ? t("files.viewers.velkrinCantRenderThisFile")
          : t("files.viewers.velkrinCantRenderThisFormat", { label: t(label).toLowerCase() })}
        {reason && <p className="mt-1 text-code text-3">{reason}</p>}
      </PaneNotice>
    </ViewerFrame>
  );
}
