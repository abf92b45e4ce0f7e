/*
 * Shows where the type check of the selected app stands: no app, no report yet, a failed check, no
 * problems, or the list of them. `ProblemsPane` picks the app, and `ProblemsPanel` reads that
 * app's report from the query cache. Opening the pane starts no check; the recheck button does,
 * and its result arrives here because both use the same query key.
 */
import { useAtomValue } from "jotai";
import { CircleCheck, ListChecks, TriangleAlert } from "lucide-react";
import { Banner } from "#ui/kit/banner.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { useCheckProblems } from "./use-check-problems.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ProblemList } from "./problem-list.tsx";
import { RecheckProblemsButton } from "./recheck-button.tsx";

/** The type errors of the selected app. */
export function ProblemsPane() {
  const { t } = useTranslator("home");
  const appId = useAtomValue(selectedAppIdAtom);
  // The key mounts the panel anew for each app, so a choice made in one app's list does not carry
  // over to another.
  return (
    <div data-testid="problems-pane" className="flex h-full flex-col">
      {appId === null ? (
        <EmptyState
          icon={<ListChecks />}
          title={t("preview.problems_panel.noAppSelectedTitle")}
          className="my-auto"
        >
          {t("preview.problems_panel.noAppSelectedDescription")}
        </EmptyState>
      ) : (
        <ProblemsPanel key={appId} appId={appId} />
      )}
    </div>
  );
}

function ProblemsPanel({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { problemReport: report, error } = useCheckProblems(appId);
  const { effectiveMode } = useChatModeSelection(useAtomValue(selectedChatIdAtom));

  // The error comes first because the query keeps its last data when a later check fails. The old
  // list then gives way to the error message, with the button at hand to try again.
  if (error || !report)
    return (
      <EmptyState
        icon={error ? <TriangleAlert /> : <ListChecks />}
        title={t("preview.problems_panel.noProblemsReportTitle")}
        action={<RecheckProblemsButton appId={appId} />}
        className="my-auto"
      >
        {error?.message ?? t("preview.problems_panel.noProblemsReportDescription")}
      </EmptyState>
    );
  // An incomplete check that found nothing must not pass for a clean result, so it goes to the
  // list, which shows the warning. Files that could not be read are named under the success
  // message.
  return (
    <>
      {effectiveMode === "local-agent" && (
        <div data-testid="problems-agent-mode-notice" className="px-3 pt-3">
          <Banner>{t("preview.problems_panel.agentModeNotice")}</Banner>
        </div>
      )}
      {report.problems.length === 0 && report.outcome !== "incomplete" ? (
        <EmptyState
          icon={<CircleCheck className="text-ok" />}
          title={t("preview.problems_panel.noProblemsFound")}
          action={<RecheckProblemsButton appId={appId} />}
          className="my-auto"
        >
          {report.unread
            ?.map((unread) => t("preview.problems_panel.unreadFiles", unread))
            .join(" ")}
        </EmptyState>
      ) : (
        <ProblemList appId={appId} report={report} />
      )}
    </>
  );
}
