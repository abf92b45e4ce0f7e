/*
 * Puts together the tests view of the selected app and decides which of its states to show.
 * TestsPanel handles the case of no app, and AppTests loads the spec list that the header, the run
 * status and the rows depend on. With testing off, an enabling card takes the place of status and
 * list. Fixing or generating a test goes out through useAgentRequest, and the list is read again
 * when a chat stream finishes.
 */
import { useQuery } from "@tanstack/react-query";
import { useAtomValue, useStore } from "jotai";
import { FlaskConical, TriangleAlert } from "lucide-react";
import type { TestSpecListing } from "#bridge/contracts/tests.ts";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useOnStreamFinished } from "#ui/shared/chat-stream/state-hooks.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { currentTestOutputAtom } from "../run-state/atoms.ts";
import { testSpecsQuery } from "../run-state/specs-query.ts";
import { useAgentRequest } from "../use-agent-request.tsx";
import { type DataProtection, EnableTestingCard } from "./enable-testing-card.tsx";
import { composeFixPrompt, type FailedTest } from "./fix-prompt.ts";
import { RecordButton, TestsHeader } from "./header.tsx";
import { LegacyTestsBanner } from "./legacy-tests.tsx";
import { TestOutputPanel } from "./output-panel.tsx";
import { RunStatus } from "./run-status.tsx";
import { TestFileRow } from "./test-file-row.tsx";

/**
 * Goes to the agent as is, without the translator. It names the run_tests tool, so the text
 * depends on the agent having a tool of that name.
 */
const generatePrompt =
  "Generate an end-to-end test for a critical user journey in this app. First explore the app to find its most important flow, then write a single Playwright test that covers it, run it with your run_tests tool, and fix any failures until it passes.";

/** The "tests" mode: the selected app's end-to-end tests and their results. */
export function TestsPanel() {
  const { t } = useTranslator("home");
  const appId = useAtomValue(selectedAppIdAtom);
  if (appId === null) return <p className="p-4 text-2">{t("tests.panel.selectAppViewTests")}</p>;
  // The key remounts the whole subtree when another app is selected, so open rows, dialogs and
  // other local state do not carry over.
  return <AppTests key={appId} appId={appId} />;
}

function AppTests({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { app } = useApp(appId);
  const protection = useDataProtection(appId);
  const list = useQuery({ ...testSpecsQuery(appId), meta: { showErrorToast: true } });
  // Empty while loading and after a failed first load as well as for an app without tests;
  // renderList tells these apart through the query's flags.
  const specs = list.data?.specs ?? [];
  // False while the app is still loading too, but the enabling card also waits for app, so it does
  // not flash up for an app that has testing on.
  const isEnabled = app?.testingEnabled === true;
  // The model may have written or changed specs.
  useOnStreamFinished(() => void list.refetch());

  function renderList() {
    if (list.isPending) {
      return (
        <Status variant="busy" className="m-auto">
          {t("tests.panel.loadingTests")}
        </Status>
      );
    }
    if (!list.isError)
      return specs.length > 0 ? (
        <SpecList appId={appId} specs={specs} />
      ) : (
        <NoTests appId={appId} />
      );
    const retry = (
      <Button size="sm" onClick={() => void list.refetch()}>
        {t("common:retry")}
      </Button>
    );
    return (
      <EmptyState
        icon={<TriangleAlert />}
        title={t("tests.panel.couldntLoadTests")}
        action={retry}
        className="my-auto"
      >
        {t("tests.panel.testListCouldntRead")}
      </EmptyState>
    );
  }

  // The output panel lies outside the scrolling area, so it stays at the bottom however long the
  // list is.
  return (
    <div data-testid="tests-panel" className="flex h-full flex-col">
      <TestsHeader appId={appId} isEnabled={isEnabled} hasSpecs={specs.length > 0} />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        {isEnabled ? (
          <>
            <div className="flex flex-col gap-2 px-3 pt-2 empty:hidden">
              <RunStatus
                appId={appId}
                specs={specs}
                usesNeonBranch={protection === "neon-branch"}
              />
              <LegacyTestsBanner appId={appId} />
            </div>
            {renderList()}
          </>
        ) : (
          app && <EnableTestingCard appId={appId} protection={protection} />
        )}
      </div>
      <TestOutputPanel />
    </div>
  );
}

function useDataProtection(appId: number): DataProtection {
  const { app } = useApp(appId);
  const { settings } = useSettings();
  // The first match wins. An app with both databases gets neon-branch in host mode, but
  // supabase-test-user in another mode if the organization slug is known. Until the settings load,
  // the mode counts as host.
  if (app?.neonProjectId && (settings?.runtimeMode2 ?? "host") === "host") return "neon-branch";
  if (app?.supabaseProjectId && app.supabaseOrganizationSlug) return "supabase-test-user";
  // A database that neither case above covers counts as unisolated: a Supabase project without a
  // slug, or a Neon project outside host mode. An app that has not loaded yet counts as unknown.
  return app?.neonProjectId || app?.supabaseProjectId ? "unisolated-database" : "unknown-backend";
}

function SpecList({ appId, specs }: { appId: number; specs: TestSpecListing[] }) {
  const { t } = useTranslator("home");
  // Lets the fix prompt read the output when it is composed. Subscribing with useAtomValue would
  // render the whole list again whenever the output changes.
  const store = useStore();
  const agent = useAgentRequest("fix");
  const fix = (test: FailedTest) =>
    agent.ask(() => composeFixPrompt(appId, test, store.get(currentTestOutputAtom)));
  return (
    <>
      <ul aria-label={t("tests.panel.testFiles")} className="px-1 py-2">
        {specs.map((spec) => (
          <TestFileRow key={spec.file} appId={appId} spec={spec} onFix={fix} />
        ))}
      </ul>
      {agent.dialog}
    </>
  );
}

function NoTests({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const agent = useAgentRequest("generate");
  const actions = (
    <span className="flex flex-col items-center gap-1">
      <Button
        size="sm"
        disabled={agent.isStreaming}
        onClick={() => agent.ask(() => ({ prompt: generatePrompt }))}
      >
        {t("tests.panel.generateTestCriticalUser")}
      </Button>
      <RecordButton appId={appId} variant="ghost">
        {t("tests.panel.orRecordOneBy")}
      </RecordButton>
      {agent.dialog}
    </span>
  );
  return (
    <EmptyState
      icon={<FlaskConical />}
      title={t("tests.panel.noTestsYet")}
      action={actions}
      className="m-auto max-w-lg"
    >
      {t("tests.panel.generateFirstTestOr")}
    </EmptyState>
  );
}
