/*
 * Shows a picture in the shared frame, with its own buttons laid over the body. Two states work
 * independently: the fit class decides the laid-out size, and the scale enlarges or shrinks the
 * result on top of it. A new address from the streaming wrapper comes with a new key, so a
 * replaced picture starts fitted and unscaled again.
 */
import { RotateCcw, Scan, ZoomIn, ZoomOut } from "lucide-react";
import { useState } from "react";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { StreamedFile } from "./streamed-viewer.tsx";
import { ViewerFrame } from "./viewer-frame.tsx";

/**
 * Steps multiply, so from 1 the tenth step in would give about 9.31 and stops at 8. One step out
 * from there gives 6.4, not the 7.45 passed on the way in.
 */
const zoom = { step: 1.25, min: 0.1, max: 8 };

export function ImageViewer(file: StreamedFile) {
  const { t } = useTranslator("home");
  // Goes into the CSS `scale`, which leaves the layout alone: what outgrows the clipped box is cut
  // off, not scrolled to.
  const [scale, setScale] = useState(1);
  // Reset leaves this as it is and sets back the scale alone.
  const [isFitted, setFitted] = useState(true);
  return (
    <ViewerFrame file={file}>
      <div className="flex h-full items-center justify-center overflow-hidden bg-sunken p-4">
        <img
          src={file.url}
          alt={fileNameOf(file.filePath)}
          draggable={false}
          style={{ scale }}
          className={cn(
            "picture-ground transition-transform select-none",
            isFitted ? "max-h-full max-w-full object-contain" : "max-w-none shrink-0",
          )}
        />
      </div>
      <div className="absolute top-2 right-2 flex gap-0.5 rounded-2 border border-line-2 bg-raised p-0.5 shadow-menu">
        <IconButton
          size="sm"
          label={t("files.viewers.zoomIn")}
          onClick={() => setScale(Math.min(scale * zoom.step, zoom.max))}
        >
          <ZoomIn />
        </IconButton>
        <IconButton
          size="sm"
          label={t("files.viewers.zoomOut")}
          onClick={() => setScale(Math.max(scale / zoom.step, zoom.min))}
        >
          <ZoomOut />
        </IconButton>
        <IconButton size="sm" label={t("common:reset")} onClick={() => setScale(1)}>
          <RotateCcw />
        </IconButton>
        <IconButton
          size="sm"
          label={isFitted ? t("files.viewers.actualSize") : t("files.viewers.fitWindow")}
          pressed={!isFitted}
          onClick={() => setFitted(!isFitted)}
        >
          <Scan />
        </IconButton>
      </div>
    </ViewerFrame>
  );
}
