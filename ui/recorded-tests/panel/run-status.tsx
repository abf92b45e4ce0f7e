/*
 * Renders the strip above the test list: the counts of the last or current run, then the notices
 * that apply. RunStatus and SummaryLine read the same run-state atom, and IsolationNotice gets its
 * part of that state as a prop, so they change together as a run proceeds. A run error hides the
 * isolation notice, and the hints about restarting and about starting the app give way while tests
 * run.
 */
import { useAtomValue } from "jotai";
import type { TestIsolation, TestSpecListing } from "#bridge/contracts/tests.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { catchAppRunFailure, useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { useSwitchToPublishableKey } from "#ui/base/data/use-supabase-legacy-key.ts";
import { showError, showInfo, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator, phrase } from "#ui/base/translations/translator.ts";
import { currentTestRunStateAtom } from "../run-state/atoms.ts";
import { useRunTests } from "./use-test-actions.ts";

interface RunStatusProps {
  appId: number;
  specs: readonly TestSpecListing[];
  usesNeonBranch: boolean;
}

/** The totals of the last run, and whatever stands in the way of the next. */
export function RunStatus({ appId, specs, usesNeonBranch }: RunStatusProps) {
  const { t } = useTranslator("home");
  const { runError, isolation } = useAtomValue(currentTestRunStateAtom);
  const { run, canRun, isRunning, isAppRunning, isAppStarting } = useRunTests(appId);
  const { runApp } = useRunApp();
  const hasSpecs = specs.length > 0;

  const start = (
    <Button size="sm" onClick={() => catchAppRunFailure("start", runApp(appId))}>
      {t("tests.panel.start")}
    </Button>
  );
  // Called with no argument, run falls back to an empty TestRun, so a retry names no file or line
  // even when the failed run was for a single test.
  const retry = (
    <Button size="sm" disabled={!canRun} onClick={() => run()}>
      {t("common:retry")}
    </Button>
  );
  // The isolation notice is for modes other than neon-branch, which has just its badge in the
  // summary. The supabase-test-user mode has a badge and may have a notice as well.
  return (
    <>
      <SummaryLine specs={specs} />
      {isolation && isolation.mode !== "neon-branch" && !runError && (
        <IsolationNotice appId={appId} isolation={isolation} />
      )}
      {usesNeonBranch && hasSpecs && !isRunning && (
        <p className="text-small text-3">{t("tests.panel.neonTestRunsRestart")}</p>
      )}
      {!isAppRunning && hasSpecs && !isRunning && (
        <Banner variant="warn" action={!isAppStarting && start}>
          {isAppStarting ? t("tests.panel.testsCanRunOnce") : t("tests.panel.startAppRunTests")}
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

const phaseTexts = {
  idle: undefined,
  setup: phrase("home:tests.panel.settingUpTesting"),
  running: phrase("home:tests.panel.running"),
};

/**
 * Sets the order of the counts. A result whose status is missing from this list would not be
 * counted.
 */
const shownStatuses = ["passed", "failed", "inconclusive", "partial"] as const;

const isolationBadges = {
  "neon-branch": {
    label: phrase("home:tests.panel.isolatedTestData"),
    hint: phrase("home:tests.panel.testsRanAgainstTemporary"),
  },
  "supabase-test-user": {
    label: phrase("home:tests.panel.isolatedTestUser"),
    hint: phrase("home:tests.panel.testsRanAsTemporary"),
  },
  none: undefined,
};

function SummaryLine({ specs }: Pick<RunStatusProps, "specs">) {
  const { t } = useTranslator("home");
  const { phase, results, isolation } = useAtomValue(currentTestRunStateAtom);
  // A file without a result adds an empty array, which flatMap drops. With three specs of which
  // two have results, statuses has length 2, while the line still speaks of three files.
  const statuses = specs.flatMap(({ file }) => results.get(file)?.status ?? []);
  if (phase === "idle" && statuses.length === 0) return null;
  const counts = shownStatuses.flatMap((status) => {
    const count = statuses.filter((other) => other === status).length;
    // Passed is shown even at zero, so two failed files give a passed count of 0 and a failed
    // count of 2, with the other statuses left out.
    return count > 0 || status === "passed" ? t(`tests.panel.counts.${status}`, { count }) : [];
  });
  const phaseText = phaseTexts[phase];
  // The mode none maps to undefined, so it shows no badge, just as when there is no isolation
  // info.
  const badge = isolation && isolationBadges[isolation.mode];
  return (
    <p role="status" className="flex flex-wrap items-center gap-2 text-2">
      {phaseText && `${t(phaseText)} `}
      {t("tests.panel.countsOfFiles", {
        counts: counts.join(" · "),
        files: t("common:fileCount", { count: specs.length }),
      })}
      {badge && (
        <Tooltip text={t(badge.hint)}>
          <Badge variant="ok">{t(badge.label)}</Badge>
        </Tooltip>
      )}
    </p>
  );
}

/** Each run removes it, so a switched key is remembered for one result. */
function IsolationNotice({ appId, isolation }: { appId: number; isolation: TestIsolation }) {
  const { t } = useTranslator("home");
  const switching = useSwitchToPublishableKey();
  // Both switched and already-current count as done. After not-applicable the warning stays and
  // the button can be used again.
  const isSwitched = switching.isSuccess && switching.data.outcome !== "not-applicable";
  const hasLegacyKey = isolation.canSwitchToPublishableKey && !isSwitched;
  const keyWarning = hasLegacyKey && t("integrations.supabase.legacyApiKeyTestWarning");
  // The filter drops a missing reason, and the false that keyWarning holds when there is no legacy
  // key to switch. After a switch with no reason given, text is empty and the whole notice goes,
  // button included.
  const text = [isolation.reason, keyWarning].filter(Boolean).join(" ");
  if (!text) return null;

  const switchKey = () =>
    switching.mutate(
      { appId },
      {
        onSuccess({ outcome }) {
          if (outcome === "switched") showSuccess(t("integrations.supabase.apiKeyUpdated"));
          else if (outcome === "already-current")
            showInfo(t("integrations.supabase.apiKeyAlreadyCurrent"));
          else showInfo(t("integrations.supabase.apiKeyNotUpdated"));
        },
        onError: (error) => showError(error),
      },
    );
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
