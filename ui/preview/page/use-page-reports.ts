/*
 * Turns what the previewed page posts into events for the preview frame's state, lines in the page
 * log and, for one message, a restart of the app. Three refs follow a load: the begin message sets
 * one, the document's announcement sets two, and the frame's load event, which arrives through the
 * returned `onLoad`, reads two of them and clears these for the next document. That is how a page
 * that loads without a word is told from one that reports. The stuck-page watch, the flood guard
 * and the refilling of typed fields hang on the same messages.
 */
import { useAtom } from "jotai";
import { useCallback, useEffect, useRef } from "react";
import { maxMessageBytes, truncateLogText } from "#ui/shared/app-run/console-text.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { catchAppRunFailure } from "#ui/shared/app-run/use-run-app.ts";
import { usePreviewIframeSend } from "#ui/shared/preview/frame/provider.ts";
import { usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import { appRestartedForFileAtom } from "#ui/shared/preview/state.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import {
  buildError,
  consoleLine,
  networkErrorLine,
  type PageError,
  requestLine,
  responseLine,
  thrownError,
} from "./log-entries.ts";
import { useMessageFlood } from "./use-message-flood.ts";
import { usePageLog } from "./use-page-log.ts";
import { useStuckPage } from "./use-stuck-page.ts";
import { useTypedFields } from "./use-typed-fields.ts";

/** Many servers build their first page only when it is asked for. */
const patienceMs = 30_000;

/** Takes in what the page reports by itself: where it is, what it logs and what fails in it. */
export function usePageReports(appId: number, appUrl: string, onFlood: () => void) {
  const { t } = useTranslator("home");
  const send = usePreviewIframeSend(appId);
  const { log, noteLoad } = usePageLog(appId);
  const fillFields = useTypedFields(appId);
  const runs = useAppRunRemoteManager();
  const [restartedAppId, setRestartedAppId] = useAtom(appRestartedForFileAtom);
  /** The document that is loading has announced itself, and with that cleared the last error. */
  const hasAnnounced = useRef(false);
  // Unlike the refs on either side it is not set back after a load: one announcement or load event
  // settles for good that the server answers.
  const hasAnswered = useRef(false);
  /** Not so for the browser's own error, which it shows in place of a page. */
  const hasBegun = useRef(false);

  // The frame's state gets the text cut to `maxMessageBytes`, while the log gets the separate
  // `logged` version.
  const showError = ({ text, logged }: PageError) => {
    const message = truncateLogText(text, maxMessageBytes);
    send({ type: "IFRAME_ERROR", source: "preview-app", message });
    log({ type: "client", level: "error", message: logged });
  };
  const onStuck = () => {
    const message = t("preview.page.pageStoppedResponding");
    send({ type: "IFRAME_ERROR", source: "stuck-page", message });
    log({ type: "client", level: "error", message });
  };
  const stuckPage = useStuckPage({
    onStuck,
    onRecovered() {
      send({ type: "PAGE_RECOVERED" });
      log({ type: "client", level: "info", message: t("preview.page.pageRespondsAgain") });
    },
  });
  // A flood is shown to the user with the same error as a stuck page, and then the caller hears of
  // it as well.
  useMessageFlood(() => {
    onStuck();
    onFlood();
  });
  useEffect(() => {
    const complain = () => {
      const message = String(phrase("home:preview.page.serverHasNotSentPage"));
      if (!hasAnswered.current) send({ type: "IFRAME_ERROR", source: "silent-server", message });
    };
    // The wait runs from mounting and isn't cancelled by an answer. The ref is read when the time
    // is up, so a page that came after 10 seconds keeps the complaint at 30 from being sent.
    const timer = setTimeout(complain, patienceMs);
    return () => clearTimeout(timer);
  }, [send]);
  const ifInApp = (address: string, follow: (url: string) => void) => {
    const url = URL.parse(address, appUrl);
    if (url?.origin === new URL(appUrl).origin && /^https?:$/.test(url.protocol)) follow(url.href);
  };

  usePreviewPageMessages({
    "morvint-page-begins"({ origin }) {
      hasBegun.current = true;
      const isApp = origin === new URL(appUrl).origin;
      // The address box is often too narrow for more than the start of a name.
      send({ type: "PAGE_BEGAN", otherSite: isApp ? null : (URL.parse(origin)?.host ?? origin) });
    },
    "velkrin-studio-document-loaded"({ payload: { newUrl, historyEffect, status = 200 } }) {
      hasAnnounced.current = hasAnswered.current = true;
      noteLoad();
      // The announcement proves that the document has the scripts to respond, so misses are
      // counted from zero from here on.
      stuckPage.watch();
      fillFields(newUrl, historyEffect);
      send({ type: "IFRAME_LOADED" });
      ifInApp(newUrl, (url) =>
        send({ type: "NAVIGATED_IN_APP", kind: "documentLoad", url, historyEffect }),
      );
      // A missing status counts as 200, and a 404 as a page like others. From 500 on an error
      // follows, and it must come after `IFRAME_LOADED`, which clears the last one.
      if (status < 500) return;
      const message = t("preview.page.serverAnsweredError", { status });
      send({ type: "IFRAME_ERROR", source: "failed-page", message });
    },
    // The address changes here without a new document, so the refs, the watch and the typed fields
    // are left alone.
    pushState: ({ payload }) =>
      ifInApp(payload.newUrl, (url) => send({ type: "NAVIGATED_IN_APP", kind: "pushState", url })),
    replaceState: ({ payload }) =>
      ifInApp(payload.newUrl, (url) =>
        send({ type: "NAVIGATED_IN_APP", kind: "replaceState", url }),
      ),
    "velkrin-studio-component-selector-initialized": () => send({ type: "SELECTOR_READY" }),
    "morvint-page-takes-updates"() {
      // A page that takes updates ends the matter of the last restart, so a later need may restart
      // the app again.
      setRestartedAppId(null);
      send({ type: "PAGE_TAKES_UPDATES" });
    },
    "morvint-page-needs-reload": () => send({ type: "PAGE_NEEDS_RELOAD" }),
    "console-log": (report) => log(consoleLine(report)),
    "network-request": (report) => log(requestLine(report)),
    "network-response": (report) => log(responseLine(report)),
    "network-error": (report) => log(networkErrorLine(report)),
    "window-error": (report) => showError(thrownError(report)),
    "unhandled-rejection": (report) => showError(thrownError(report)),
    "iframe-sourcemapped-error": (report) => showError(thrownError(report)),
    "build-error-report": (report) => showError(buildError(report)),
    "morvint-page-needs-restart"(report) {
      // A second request from the same app, with no page taking updates in between, means that the
      // restart didn't help. It is shown as a build error, since restarting again could go on
      // without end.
      if (restartedAppId === appId) {
        showError(buildError(report));
        return;
      }
      setRestartedAppId(appId);
      const options = { removeNodeModules: false, recreateSandbox: false };
      const restart = runs.dispatch(appId, { type: "RESTART", startedAt: Date.now(), options });
      catchAppRunFailure("restart", restart);
    },
  });

  return {
    hasAnswered: useCallback(() => hasAnswered.current, []),
    /** The load event comes after a page's start-up errors, and must not clear those. */
    onLoad() {
      hasAnswered.current = true;
      // Without an announcement nothing in the page may be able to answer, and a watch left over
      // from the former document would soon call it stuck.
      if (!hasAnnounced.current) {
        stuckPage.unwatch();
        send({ type: "SILENT_PAGE_LOADED" });
      }
      if (!hasBegun.current) {
        const message = t("preview.page.linkLedNowhere");
        send({ type: "IFRAME_ERROR", source: "refused-page", message });
      }
      // Cleared after both checks, so that the next document in this frame is judged by its own
      // messages.
      hasAnnounced.current = hasBegun.current = false;
    },
  };
}
