import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";
import type { Dialogs, ShellWindow } from "../types.ts";

const logger = createLogger("desktop");

const longestMessage = 2_000;

/** The first button accepts. Our boxes have no text field, so a prompt is always cancelled. */
const buttonsByType = {
  alert: ["OK"],
  confirm: ["OK", "Cancel"],
  beforeunload: ["Leave", "Stay"],
  prompt: ["Cancel"],
};

/** A view's browser shows no dialogs, and its page would wait for an answer for ever. */
export function showPageDialogs(
  page: ProtocolSession,
  dialogs: Dialogs,
  window: ShellWindow | null,
  pageClosed: AbortSignal,
): void {
  let dialogClosed = new AbortController();
  page.on("Page.javascriptDialogClosed", () => dialogClosed.abort());
  page.on("Page.javascriptDialogOpening", ({ type, url, message }) => {
    dialogClosed = new AbortController();
    const signal = AbortSignal.any([dialogClosed.signal, pageClosed]);
    const site = URL.parse(url)?.host || "This page";
    dialogs
      .message(window, {
        message: type === "beforeunload" ? `Leave ${site}?` : `${site} says`,
        detail:
          type === "beforeunload"
            ? "Changes you made may not be saved."
            : message.slice(0, longestMessage),
        buttons: buttonsByType[type],
        signal,
      })
      .then(
        (button) => button === 0 && type !== "prompt",
        () => false,
      )
      .then(async (accept) => {
        // Else the answer would go to the page's next dialog.
        if (!signal.aborted) await page.send("Page.handleJavaScriptDialog", { accept });
      })
      .catch((error: unknown) => logger.debug("A page's dialog had already gone:", error));
  });
}

/** Lets the user pick the file for an upload. */
export function showFileChoosers(
  frame: ProtocolSession,
  dialogs: Dialogs,
  window: ShellWindow | null,
): Promise<unknown> {
  frame.on("Page.fileChooserOpened", ({ backendNodeId }) => {
    dialogs
      .open(window, { title: "Choose a file to upload", folders: false })
      .then((files) => files && frame.send("DOM.setFileInputFiles", { files, backendNodeId }))
      .catch((error: unknown) => dialogs.error("No file could be chosen", errorMessage(error)))
      .catch((error: unknown) => logger.warn("No file was chosen for a page:", error));
  });
  return frame.send("Page.setInterceptFileChooserDialog", { enabled: true });
}
