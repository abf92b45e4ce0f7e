/*
 * Shows how the app's start is going: a status bar, the server log of the newest attempt, and
 * below it whatever hints and errors apply. `readStartupLog` cuts the console entries down to that
 * attempt, and its result feeds the status line, the log list and the failure section. The run
 * state decides between the spinner with the latest server line and the ended title with a restart
 * button. Hints about ports and commands depend on both the run state and the log.
 */
import { useSetAtom } from "jotai";
import { CircleStop } from "lucide-react";
import { memo, useDeferredValue, useLayoutEffect, useMemo } from "react";
import { noPageFailure, waitingForPage } from "#bridge/shared/machines/app-run.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { objectKey } from "#ui/kit/object-key.ts";
import { Spinner } from "#ui/kit/spinner.tsx";
import type { ConsoleEntry } from "#ui/shared/app-run/console-entries.ts";
import { useAppRunState, usePreviewConsoleEntries } from "#ui/shared/app-run/state-hooks.ts";
import { catchAppRunFailure, useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { formatConsoleTime, plainLogText } from "../console/log-text.ts";
import { useStickToBottom } from "../console/use-stick-to-bottom.ts";
import { PortConflict } from "./port-conflict.tsx";
import { StartupFailure } from "./startup-failure.tsx";
import { readStartupLog, startupLogDisplayLevel } from "./startup-log.ts";

/** Stands in for the page while the app starts, and after its server has ended. */
export function PreviewLoadingScreen({ appId, loading }: { appId: number; loading: boolean }) {
  const { t } = useTranslator("home");
  const { exit, phase, operationError } = useAppRunState(appId);
  const { restartApp } = useRunApp();
  const all = usePreviewConsoleEntries(appId);
  // True only without an exit, so a server that has ended is reported as not running, not as
  // lacking a page. The comparison with `true` turns a missing error into false.
  const lacksPage = !exit && operationError?.message.includes(noPageFailure) === true;
  // `loading` wins over the phase: while it is set, the card keeps its spinner even if the phase
  // still reads stopped or errored.
  const hasEnded = !loading && (phase === "stopped" || phase === "errored");
  // Scans the whole console, so it runs again only when the entries or the exit change. Other
  // renders then pass the same `entries` array on to the list.
  const { attemptStart, entries, errors, latestLine } = useMemo(
    () => readStartupLog(all, exit),
    [all, exit],
  );

  const endedTitle = lacksPage
    ? t("preview.errors.appRunsButShows")
    : t("preview.errors.appNotRunning");
  // Some servers report no error to whoever started them. One that the user has stopped has no exit.
  const hasFailed = hasEnded && (phase === "errored" || exit !== null);
  // Looks only at entries of the newest attempt, so the same message from an earlier start doesn't
  // count. The text must match exactly.
  const isWaitingForPage = entries.some(({ message }) => message === waitingForPage);
  // Two cases: the run has already failed for want of a page, or the log says it is waiting for
  // one and the server hasn't exited. It also picks the text of the hint, and shows the hint while
  // the app is still starting.
  const mayOpenPort = lacksPage || (isWaitingForPage && !exit);

  // The card is keyed by the start of the attempt, so a restart marker in the log mounts a fresh
  // card. This collapses an expanded error list and drops the scroll state of the previous
  // attempt.
  return (
    <div data-testid="preview-loading-screen" className="flex min-h-xs flex-1 p-4">
      <div
        key={attemptStart}
        data-testid="preview-loading-card"
        className="m-auto flex h-lg max-h-full w-full max-w-xl flex-col overflow-hidden rounded-3 border border-line-2 bg-paper"
      >
        <div
          role="status"
          className="flex min-h-bar shrink-0 items-center gap-2 border-b py-1 pr-2 pl-3"
        >
          {hasEnded ? <CircleStop className="text-2" /> : <Spinner />}
          <span className={cn("font-semibold", !hasEnded && "shrink-0")}>
            {hasEnded ? endedTitle : t("preview.errors.preparingPreview")}
          </span>
          {!hasEnded && latestLine && (
            <>
              <span className="text-3">·</span>
              <span data-testid="preview-loading-latest-server-line" className="truncate text-2">
                {latestLine}
              </span>
            </>
          )}
          {hasEnded && (
            <Button
              size="sm"
              className="ml-auto"
              onClick={() => catchAppRunFailure("restart", restartApp())}
            >
              {t("preview.errors.restart")}
            </Button>
          )}
        </div>
        <LogList entries={entries} />
        {hasEnded && !lacksPage && <PortConflict appId={appId} />}
        {(mayOpenPort || hasFailed) && <CommandsHint mayOpenPort={mayOpenPort} />}
        {errors.length > 0 && <StartupFailure errors={errors} loading={loading} />}
      </div>
    </div>
  );
}

/**
 * The button leads to the `configure` mode by setting the shared mode atom; nothing here edits a
 * command.
 */
function CommandsHint({ mayOpenPort }: { mayOpenPort: boolean }) {
  const { t } = useTranslator("home");
  const setMode = useSetAtom(previewModeAtom);
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-2 border-t bg-sunken py-2 pr-2 pl-3">
      <p className="min-w-0 grow basis-xs text-small text-2">
        {mayOpenPort
          ? t("preview.errors.previewShowsPageAs")
          : t("preview.errors.checkStartCommand")}
      </p>
      <Button size="sm" onClick={() => setMode("configure")}>
        {t("preview.errors.appCommands")}
      </Button>
    </div>
  );
}

/**
 * One constant array, so that the first render of each list starts from the same empty value
 * instead of a new one.
 */
const noEntries: readonly ConsoleEntry[] = [];

/** Follows new lines until the user scrolls up. */
function LogList({ entries }: { entries: readonly ConsoleEntry[] }) {
  const { t } = useTranslator("home");
  const { ref, follow, onScroll } = useStickToBottom(8);
  // Who comes back to a running app passes by here: a long log does not hold its page up.
  const shown = useDeferredValue(entries, noEntries);
  // Has no dependency list on purpose: `shown` lags behind `entries`, so the rows may arrive in a
  // later render than the prop. Running after each commit, before the browser paints, catches that
  // one too.
  useLayoutEffect(follow);
  return (
    <div
      ref={ref}
      role="group"
      aria-label={t("preview.errors.serverLog")}
      tabIndex={0}
      data-testid="preview-loading-log-list"
      onScroll={onScroll}
      className="min-h-0 flex-1 overflow-y-auto py-2 font-mono text-code -outline-offset-2"
    >
      {shown.length === 0 && <p className="px-3 text-3">{t("preview.errors.waitingServerLogs")}</p>}
      {shown.map((entry) => (
        <PreviewLoadingLogRow key={objectKey(entry)} entry={entry} />
      ))}
    </div>
  );
}

/**
 * Keyed by display level. The `info` edge is transparent rather than absent, so its text lines up
 * with that of marked rows. `as const` keeps the badge names as literals, which the variant prop
 * can check.
 */
const looks = {
  error: { badge: "danger", edge: "border-danger" },
  warn: { badge: "warn", edge: "border-warn" },
  info: { badge: "plain", edge: "border-transparent" },
} as const;

/**
 * Memoised because each new line renders the list again: a row whose entry is the same object as
 * before is skipped.
 */
const PreviewLoadingLogRow = memo(function PreviewLoadingLogRow({
  entry,
}: {
  entry: ConsoleEntry;
}) {
  // May differ from the entry's own level: a deprecation warning logged as `error` shows as
  // `warn`, and a pnpm error code logged as `info` shows as `error`.
  const level = startupLogDisplayLevel(entry);
  return (
    <div
      className={cn(
        "flex flex-wrap items-start gap-x-2 border-l-mark py-0.5 pr-3 pl-2.5",
        looks[level].edge,
      )}
    >
      <time className="shrink-0 text-3">{formatConsoleTime(entry.timestamp)}</time>
      <Badge variant={looks[level].badge} className="w-12 justify-center">
        {level}
      </Badge>
      <span className="min-w-0 grow basis-xs whitespace-pre-wrap wrap-anywhere">
        {plainLogText(entry.message).trim()}
      </span>
    </div>
  );
});
