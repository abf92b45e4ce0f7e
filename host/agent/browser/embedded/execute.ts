import { browserEvents } from "#bridge/contracts/browser.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import type { PageDialog } from "#host/desktop/types.ts";
import { TimeLimitError, untilAborted, withTimeLimit } from "#host/base/time-limit.ts";
import { withAutomationProgress } from "../progress.ts";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import type { OperationArgs } from "../vocabulary.ts";
import { type EmbeddedOperationName, embeddedOperations } from "./operations.ts";
import type { BrowserSession } from "./sessions.ts";

/** A server may never reply, and a script's promise may never settle. */
const longestOperationMs = 90_000;

/** Comes in place of a result, or is thrown where the dialog was open before. */
export class DialogNotice extends Error {
  constructor({ type, message }: PageDialog) {
    super(
      `The page shows a dialog (${type}). It does nothing more until you answer it with answer_dialog.\n${markOutsideText(message, "a web page")}`,
    );
  }
}

/** Tells the session's window of both ends of the operation. */
export function executeEmbeddedBrowserOperation(
  session: BrowserSession,
  tool: EmbeddedOperationName,
  args: OperationArgs,
  abortSignal?: AbortSignal,
): Promise<unknown> {
  const { currentPage, window, opened, owner } = session;
  if (beginsInPanel.has(tool)) currentPage.backToPanel();
  const view = currentPage.get();
  return withAutomationProgress(
    { tool, args },
    ({ url, ...event }) => {
      // Else the panel would open, and tell of a page that it does not show.
      if (owner) return;
      // The panel takes the address for that of its own page.
      const address = url !== undefined && currentPage.isInPanel() ? { url } : {};
      safeSend(window, browserEvents.automation.channel, { ...event, ...address });
    },
    async () => {
      const waiting = view.openDialog();
      if (waiting && !worksBesideDialogs.has(tool)) throw new DialogNotice(waiting);
      const dialog = Promise.withResolvers<PageDialog>();
      // The agent may be in another window by now, which asks as soon as it opens.
      const orOpenDialog = (result: unknown) => {
        const shown = currentPage.get().openDialog();
        return shown ? new DialogNotice(shown) : result;
      };
      const stopListening = view.on("dialog", dialog.resolve);
      // Not awaited: a page that is stuck would keep the agent from leaving it.
      if (!onlyLooks.has(tool)) void view.stayAwake();
      try {
        const ready = readsFirstPage.has(tool) ? opened : Promise.resolve();
        const work = ready.then(() => embeddedOperations[tool](view, args, currentPage));
        // A page does nothing more, and answers nothing, until its dialog is closed.
        const notice = dialog.promise.then((shown) => new DialogNotice(shown));
        const until = Promise.race([work.then(orOpenDialog), notice]);
        const limited = withTimeLimit(until, longestOperationMs, "The page did not respond.").catch(
          async (error: unknown) => {
            // Else the next operation would wait for the same server.
            if (error instanceof TimeLimitError) await view.stopLoading();
            throw error;
          },
        );
        return await (abortSignal ? untilAborted(limited, abortSignal) : limited);
      } finally {
        stopListening();
      }
    },
  );
}

/** The agent may begin with one of these, or go on with it after the user has closed the panel. */
const readsFirstPage = new Set<EmbeddedOperationName>([
  "browser_read_page",
  "browser_cache_content",
  "browser_execute_js",
]);

const beginsInPanel = new Set<EmbeddedOperationName>([
  "browser_go_to_url",
  "browser_search",
  "browser_open_tab",
  "browser_switch_tab",
]);

/** They wake no page: it may send a form as somebody comes back to it, and a mission judges none at these. */
const onlyLooks = new Set<EmbeddedOperationName>([
  "browser_read_page",
  "browser_cache_content",
  "browser_get_dropdown_options",
  "browser_switch_tab",
  "browser_wait",
  "browser_done",
]);

const worksBesideDialogs = new Set<EmbeddedOperationName>([
  "browser_answer_dialog",
  "browser_done",
]);
