/*
 * Plays video and sound with the browser's own controls, from the address that carries the file's
 * tag, inside the shared frame. Neither viewer keeps state of its own.
 */
import { Music } from "lucide-react";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { revealTurned } from "#ui/shared/user-input/consent-preview.ts";
import type { StreamedFile } from "./streamed-viewer.tsx";
import { ViewerFrame } from "./viewer-frame.tsx";

/**
 * A large video shrinks to the space there is, and a small one keeps its own size.
 */
export function VideoViewer(file: StreamedFile) {
  return (
    <ViewerFrame file={file}>
      <div className="flex h-full items-center justify-center bg-picture-foot">
        <video src={file.url} controls className="max-h-full max-w-full" />
      </div>
    </ViewerFrame>
  );
}

/**
 * Sound has nothing to show, so a card with an icon and the file's name fills the body.
 */
export function AudioViewer(file: StreamedFile) {
  return (
    <ViewerFrame file={file}>
      <div className="flex h-full items-center justify-center bg-sunken p-4">
        <div className="flex w-full max-w-md flex-col items-center gap-3 rounded-2 border bg-paper p-4">
          <span className="grid size-tall place-items-center rounded-full bg-select text-2 icon-20">
            <Music />
          </span>
          <span className="max-w-full truncate font-medium">
            {revealTurned(fileNameOf(file.filePath))}
          </span>
          <audio src={file.url} controls className="w-full" />
        </div>
      </div>
    </ViewerFrame>
  );
}
