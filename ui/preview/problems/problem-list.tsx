/*
 * Shows the problems of one report with a checkbox each, and sends the chosen ones to the chat as
 * a fix request. The choice is held in `ProblemList` together with the report it was made for; the
 * rows hold no state and report clicks through `onToggle`. Each change goes through `choose`, and
 * `fix` turns the current choice into a prompt with `describeProblems`. Problems are told apart by
 * object identity, not by content, so they must come from the report at hand.
 */
import { CircleX, TriangleAlert, Wrench } from "lucide-react";
import { useId, useState } from "react";
import type { ProblemReport } from "#bridge/contracts/misc.ts";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { LazyStack } from "#ui/kit/lazy-mount.tsx";
import { objectKey } from "#ui/kit/object-key.ts";
import { Status } from "#ui/kit/status.tsx";
import { useFixRequest } from "#ui/shared/use-fix-request.tsx";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { describeProblems } from "./fix-prompt.ts";
import { RecheckProblemsButton } from "./recheck-button.tsx";

type Problem = ProblemReport["problems"][number];

/** The problems of a report, of which the user sends some to the chat. */
export function ProblemList({ appId, report }: { appId: number; report: ProblemReport }) {
  const { t } = useTranslator(["home", "common"]);
  const { ask, dialog } = useFixRequest();
  const { problems } = report;
  const isIncomplete = report.outcome === "incomplete";
  // The cache keeps the same object for a report with the same content; any other starts anew.
  const [choice, setChoice] = useState<{ report: ProblemReport; chosen: ReadonlySet<Problem> }>();
  // Without a choice for this very report, all problems are chosen. A new report therefore starts
  // fully selected, and no effect is needed to reset the state.
  const chosen = choice?.report === report ? choice.chosen : new Set(problems);
  // The report is stored along with the set, which is what makes an old choice lapse. The recheck
  // button clears the choice first: if the check finds the same problems, the report object stays
  // and nothing is selected; if it finds others, all of them are.
  const choose = (next: Iterable<Problem>) => setChoice({ report, chosen: new Set(next) });
  // Filtering the report's list keeps its order, whatever order the boxes were ticked in. The
  // numbers in the prompt count the chosen ones: if the second and fifth of five are chosen, they
  // are sent as 1 and 2.
  const fix = () => ask(describeProblems(problems.filter((one) => chosen.has(one))));

  // The select button fills the choice only when it is empty. With 3 of 5 chosen it clears them,
  // and a second click selects all 5.
  return (
    <>
      <div className="flex shrink-0 flex-wrap items-center gap-2 border-b px-3 py-2">
        <Status variant={isIncomplete ? "warn" : "danger"} className="mr-auto font-medium">
          {isIncomplete
            ? t("preview.problems_panel.typeCheckIncomplete")
            : t("preview.problems_panel.error", { count: problems.length })}
        </Status>
        <RecheckProblemsButton appId={appId} onBeforeRecheck={() => choose([])} />
        <Button size="sm" onClick={() => choose(chosen.size === 0 ? problems : [])}>
          {t(chosen.size === 0 ? "common:selectAll" : "common:clearAll")}
        </Button>
        <Button
          size="sm"
          variant="ink"
          disabled={chosen.size === 0}
          data-testid="fix-all-button"
          onClick={fix}
        >
          <Wrench />
          {t("preview.problems_panel.fixProblems", { count: chosen.size })}
        </Button>
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto">
        {/* Without its types, a project has thousands. */}
        <LazyStack items={problems} pageSize={25} itemHeight={60} gap="">
          {(problem) => (
            <ProblemRow
              key={objectKey(problem)}
              problem={problem}
              checked={chosen.has(problem)}
              isIncomplete={isIncomplete}
              onToggle={() =>
                choose((chosen.has(problem) ? withoutMember : withMember)(chosen, problem))
              }
            />
          )}
        </LazyStack>
      </div>
      {dialog}
    </>
  );
}

interface ProblemRowProps {
  problem: Problem;
  checked: boolean;
  isIncomplete: boolean;
  onToggle(): void;
}

/**
 * A click anywhere on the row toggles it. The span around the checkbox stops its clicks from
 * reaching the row, so that one click does not call `onToggle` twice. As the checkbox has the same
 * label in every row, `detailsId` ties it to the file, place and message for screen readers.
 */
function ProblemRow({ problem, checked, isIncomplete, onToggle }: ProblemRowProps) {
  const { t } = useTranslator("home");
  const detailsId = useId();
  return (
    <div
      data-testid="problem-row"
      onClick={onToggle}
      className="flex items-start gap-2 border-b px-3 py-2 hover:bg-hover"
    >
      <span className="flex h-chip items-center gap-2" onClick={(event) => event.stopPropagation()}>
        <Checkbox
          aria-label={t("preview.problems_panel.selectProblem")}
          aria-describedby={detailsId}
          checked={checked}
          onCheckedChange={onToggle}
        />
      </span>
      <span className="flex h-chip items-center icon-14">
        {isIncomplete ? (
          <TriangleAlert className="text-warn" />
        ) : (
          <CircleX className="text-danger" />
        )}
      </span>
      <div id={detailsId} className="min-w-0 flex-1">
        <div className="flex items-baseline gap-2">
          <span className="truncate font-medium">{problem.file}</span>
          <span className="font-mono text-micro text-3">
            {problem.line}:{problem.column}
          </span>
        </div>
        <p className="whitespace-pre-wrap wrap-anywhere text-2">{problem.message}</p>
      </div>
    </div>
  );
}
