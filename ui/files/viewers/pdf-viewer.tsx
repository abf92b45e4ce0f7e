/*
 * Hands a PDF to the browser's built-in reader in a frame, or offers to open it outside where the
 * browser says it has none. Reload and fullscreen are controls of this viewer, passed into the
 * shared toolbar through `right`.
 */
import { FileText, Maximize2, Minimize2, RefreshCw } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PaneNotice } from "../pane-notice.tsx";
import type { StreamedFile } from "./streamed-viewer.tsx";
import { fileViewerActions } from "./viewed-file.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

export function PdfViewer(file: StreamedFile) {
  const { t } = useTranslator("home");
  // Used as the frame's key: a higher number makes React discard the frame and create another,
  // which loads the same address again. Changing nothing but state would leave the loaded document
  // in place.
  const [reloads, setReloads] = useState(0);
  // Only changes classes on the frame around the reader. The reader's element stays mounted, so
  // switching doesn't load the document again. It covers the page with a fixed layer and doesn't
  // use the browser's own fullscreen mode.
  const [isFullscreen, setFullscreen] = useState(false);
  return (
    <ViewerFrame
      file={file}
      className={cn(isFullscreen && "fixed inset-0 z-50")}
      right={
        <>
          <IconButton
            size="sm"
            label={t("files.viewers.reload")}
            onClick={() => setReloads(reloads + 1)}
          >
            <RefreshCw />
          </IconButton>
          <IconButton
            size="sm"
            label={isFullscreen ? t("files.viewers.exitFullscreen") : t("files.viewers.fullscreen")}
            onClick={() => setFullscreen(!isFullscreen)}
          >
            {isFullscreen ? <Minimize2 /> : <Maximize2 />}
          </IconButton>
        </>
      }
    >
      {/* Frames report no errors, and a browser without a reader would download the file. */}
      {navigator.pdfViewerEnabled ? (
        // oxlint-disable-next-line react/iframe-missing-sandbox -- The reader does not run in one.
        <iframe key={reloads} src={file.url} title={file.filePath} className="block size-full" />
      ) : (
        <PaneNotice
          icon={<FileText />}
          actions={
            <Button size="sm" onClick={fileViewerActions(file).openExternally}>
              {t("files.viewers.openInDefaultApp")}
            </Button>
          }
        >
          {t("files.viewers.pdfCantRenderedInline")}
        </PaneNotice>
      )}
    </ViewerFrame>
  );
}
