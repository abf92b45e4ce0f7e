/*
 * Shows how the last or current test run stands and what keeps the next one from starting. The
 * shared run state supplies phase, results, error and isolation, while the hooks tell whether the
 * app is up and a run is possible. From these come a summary line and a stack of notices, some
 * with a button that starts the app, retries the run or switches a database key. The notices
 * depend on separate conditions, so several can show at once.
 */
import { useAtomValue } from "jotai";
import type { TestIsolation, TestSpecListing } from "#bridge/contracts/tests.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useAppRunState } from "#ui/shared/app-run/state-hooks.ts";
import { catchAppRunFailure, useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { useSwitchToPublishableKey } from "#ui/base/data/use-supabase-legacy-key.ts";
import { showError, showInfo, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { currentTestRunStateAtom } from "../run-state/atoms.ts";
import { useRunTests } from "./use-test-actions.ts";

interface RunStatusProps {
  appId: number;
  specs: readonly TestSpecListing[];
  /**
   * Brings up the note about preview restarts, which is shown before a run and not during it.
   */
  usesNeonBranch: boolean;
}

/** The totals of the last run, and whatever stands in the way of the next. */
export function RunStatus({ appId, specs, usesNeonBranch }: RunStatusProps) {
  // An error takes precedence: while there is one, the isolation notice is held back and the error
  // with its Retry is shown instead.
  const { runError, isolation } = useAtomValue(currentTestRunStateAtom);
  const { run, canRun, isRunning, isAppRunning } = useRunTests(appId);
  const { runApp } = useRunApp();
  // While the app starts, the banner changes its text and loses the Start button, so the user
  // can't start it a second time from here.
  const isAppStarting = useAppRunState(appId).phase === "starting";
  const hasSpecs = specs.length > 0;

  const start = (
    <Button size="sm" onClick={() => catchAppRunFailure("start", runApp(appId))}>
      Start
    </Button>
  );
  // Runs with no arguments, as Run all does in the header, so it is not limited to the files that
  // failed.
  const retry = (
    <Button size="sm" disabled={!canRun} onClick={() => run()}>
      Retry
    </Button>
  );
  return (
    <>
      <SummaryLine specs={specs} />
      {isolation && isolation.mode !== "neon-branch" && !runError && (
        <IsolationNotice appId={appId} isolation={isolation} />
      )}
      {usesNeonBranch && hasSpecs && !isRunning && (
        <p className="text-small text-3">
          Neon test runs restart the preview to switch to a temporary database, then restart it
          again afterward.
        </p>
      )}
      {!isAppRunning && hasSpecs && !isRunning && (
        <Banner variant="warn" action={!isAppStarting && start}>
          {isAppStarting
            ? "Tests can run once the app has started."
            : "Start the app to run tests."}
        </Banner>
      )}
      {runError && (
        <Banner variant="warn" action={retry}>
          <p tabIndex={0} className="max-h-xs overflow-y-auto whitespace-pre-wrap">
            {runError}
          </p>
        </Banner>
      )}
    </>
  );
}

/**
 * The trailing spaces separate the phase from the counts that follow; idle adds nothing.
 */
const phaseTexts = { idle: "", setup: "Setting up testing… ", running: "Running… " };

/**
 * Keyed by isolation mode. "none" has an explicit undefined, so the lookup covers that mode and
 * yields no badge.
 */
const isolationBadges = {
  "neon-branch": {
    label: "Isolated test data",
    hint: "Tests ran against a temporary copy of your database — your real data was not touched.",
  },
  "supabase-test-user": {
    label: "Isolated test user",
    hint: "Tests ran as a temporary, isolated test user under Row-Level Security — your real data was not touched.",
  },
  none: undefined,
};

/**
 * Puts phase, counts and number of files into one status text, which screen readers announce as it
 * changes.
 */
function SummaryLine({ specs }: Pick<RunStatusProps, "specs">) {
  const { phase, results, isolation } = useAtomValue(currentTestRunStateAtom);
  // Goes by the listed specs, so results of files no longer listed don't count, and a spec without
  // a result adds no status.
  const statuses = specs.flatMap(({ file }) => results.get(file)?.status ?? []);
  // During setup or a run the line appears even before the first result, then starting from "0
  // passed".
  if (phase === "idle" && statuses.length === 0) return null;
  // The order is fixed here, and zero counts are dropped except for "passed". Two passed and one
  // failed give "2 passed · 1 failed"; a single failure gives "0 passed · 1 failed".
  const counts = ["passed", "failed", "inconclusive", "partial"].flatMap((status) => {
    const count = statuses.filter((other) => other === status).length;
    return count > 0 || status === "passed" ? `${count} ${status}` : [];
  });
  const badge = isolation && isolationBadges[isolation.mode];
  return (
    <p role="status" className="flex flex-wrap items-center gap-2 text-2">
      {`${phaseTexts[phase]}${counts.join(" · ")} of ${countOf(specs.length, "file")}`}
      {badge && (
        <Tooltip text={badge.hint}>
          <Badge variant="ok">{badge.label}</Badge>
        </Tooltip>
      )}
    </p>
  );
}

/** Each run removes it, so a switched key is remembered for one result. */
function IsolationNotice({ appId, isolation }: { appId: number; isolation: TestIsolation }) {
  const { t } = useTranslator("home");
  const switching = useSwitchToPublishableKey();
  // Both "switched" and "already-current" count as done. With "not-applicable" the old key is
  // still in use, so the warning stays and the button can be pressed again.
  const isSwitched = switching.isSuccess && switching.data.outcome !== "not-applicable";
  const hasLegacyKey = isolation.canSwitchToPublishableKey && !isSwitched;
  const keyWarning = hasLegacyKey && t("integrations.supabase.legacyApiKeyTestWarning");
  // The filter matters because keyWarning may be false, which join would print as a word.
  const text = [isolation.reason, keyWarning].filter(Boolean).join(" ");
  // Without text the button goes too. If the key was the sole concern, the notice disappears once
  // it is switched; if there is also a reason, it stays with the button disabled.
  if (!text) return null;

  const switchKey = () =>
    switching.mutate(
      { appId },
      {
        // The call can succeed without changing the key, so the message follows the outcome; the
        // last branch covers "not-applicable".
        onSuccess({ outcome }) {
          if (outcome === "switched") showSuccess(t("integrations.supabase.apiKeyUpdated"));
          else if (outcome === "already-current")
            showInfo(t("integrations.supabase.apiKeyAlreadyCurrent"));
          else showInfo(t("integrations.supabase.apiKeyNotUpdated"));
        },
        onError: (error) => showError(error),
      },
    );
  // Used when no switch is pending; the pending label takes precedence over it.
  const idleLabel = isSwitched ? "apiKeyUpdatedShort" : "updateApiKeyShort";
  const button = isolation.canSwitchToPublishableKey && (
    <Button size="sm" busy={switching.isPending} disabled={isSwitched} onClick={switchKey}>
      {t(`integrations.supabase.${switching.isPending ? "updatingApiKey" : idleLabel}`)}
    </Button>
  );
  return (
    <Banner variant="warn" action={button}>
      {text}
    </Banner>
  );
}
