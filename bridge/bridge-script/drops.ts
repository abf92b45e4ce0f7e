/// <reference lib="dom" />
import { dropPaths, type PageNotice } from "./settings.ts";

declare global {
  /** The files of the latest drop; the host reads their paths here. */
  var droppedFiles: File[];
}

/**
 * Holds back each drop of files until the host has found their paths: the page asks for these at
 * once, and the browser tells them only in its own time.
 */
export function holdDrops(notify: (notice: PageNotice) => void): (paths: string[]) => void {
  let deliver: ((paths: string[]) => void) | undefined;
  addEventListener(
    "drop",
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (!event.isTrusted || files.length === 0) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const data = new DataTransfer();
      for (const file of files) data.items.add(file);
      const copy = new DragEvent("drop", {
        bubbles: true,
        cancelable: true,
        composed: true,
        clientX: event.clientX,
        clientY: event.clientY,
        screenX: event.screenX,
        screenY: event.screenY,
        ctrlKey: event.ctrlKey,
        shiftKey: event.shiftKey,
        altKey: event.altKey,
        metaKey: event.metaKey,
        dataTransfer: data,
      });
      const target = event.composedPath()[0] ?? document;
      globalThis.droppedFiles = files;
      deliver = (paths) => {
        globalThis.droppedFiles = [];
        document.dispatchEvent(new CustomEvent(dropPaths, { detail: paths }));
        target.dispatchEvent(copy);
      };
      notify({ type: "drop", count: files.length });
    },
    { capture: true },
  );
  // Where the page takes no files, the browser would open them in place of it.
  addEventListener("dragover", (event) => {
    if (event.defaultPrevented || !event.dataTransfer) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  });
  return (paths) => deliver?.(paths);
}
