import { createLogger } from "#host/base/logging.ts";
import { powerShellDialog, powerShellProgram } from "#host/base/windows-programs.ts";
import { chooseFile } from "./file-dialogs.ts";
import { messageBoxPage } from "./message-box.ts";
import { type System, thisSystem } from "./system.ts";
import type { Dialogs, OpenBox } from "./types.ts";

const log = createLogger("dialogs");

/** Messages come up in small windows of the browser, files are chosen in the system's dialogs. */
export function createDialogs({
  openWindow,
  system = thisSystem,
}: {
  openWindow: OpenBox;
  system?: System;
}): Dialogs {
  const message: Dialogs["message"] = async (over, { signal, ...box }) => {
    const page = messageBoxPage({ ...box, defaultId: box.defaultId ?? 0 });
    const answer = await openWindow({ title: "Morvint Studio", over, signal, ...page });
    return answer === null ? box.buttons.length - 1 : Number(answer);
  };
  return {
    message,
    async error(title, text) {
      try {
        await message(null, { message: title, detail: text, buttons: ["OK"] });
      } catch {
        await showErrorWithoutBrowser(title, text, system);
      }
    },
    open: (_window, options) => chooseFile(options, system),
  };
}

/** For failures that leave nothing to render a window with, such as a missing browser. */
export async function showErrorWithoutBrowser(
  title: string,
  text: string,
  { platform, run }: System = thisSystem,
): Promise<void> {
  // The log also writes to standard error, and some machines have nothing else.
  log.error(`${title}: ${text}`);
  const show = async () => {
    if (platform === "darwin") return run("/usr/bin/osascript", ["-e", macAlert, title, text]);
    if (platform !== "win32")
      return run("zenity", ["--error", "--no-markup", `--title=${title}`, `--text=${text}`]);
    const env = { ALERT_TITLE: title, ALERT_TEXT: text };
    return run(powerShellProgram(), powerShellDialog(windowsAlert), { env });
  };
  await show().catch(() => {});
}

const macAlert = `on run argv
  display alert (item 1 of argv) message (item 2 of argv) as critical
end run`;

const windowsAlert = `[System.Windows.Forms.MessageBox]::Show($owner, $env:ALERT_TEXT, $env:ALERT_TITLE, "OK", "Error")`;
