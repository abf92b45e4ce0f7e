/*
 * Shows a finished draft with its generated statements and lets the user ask the chat for
 * assertions or discard it. The component keeps no view state of its own: collapsing, the discard
 * question and the awaiting flag go through the controller and come back as props. A request runs
 * from the button through `agent.ask` to `composePrompt`, which checks the size, sets the awaiting
 * flag and returns the prompt with a callback that clears the flag.
 */
import { useAtomValue } from "jotai";
import { Trash2 } from "lucide-react";
import { useMemo } from "react";
import { chatTurnLimits } from "#bridge/shared/chat-turns/request.ts";
import type { RecordedTestDraft } from "#bridge/shared/recorder/records.ts";
import { recordedBodyStatements } from "#bridge/shared/recorder/statements.ts";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useIsWaitingForUser } from "#ui/shared/user-input/use-user-input.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAgentRequest } from "../use-agent-request.tsx";
import { buildAssertionRequestPrompt } from "./assertion-prompt.ts";
import type { RecordingController } from "./controller.ts";
import type { ReviewView } from "./state.ts";
import { Statement } from "./statement.tsx";

interface DraftReviewProps {
  controller: RecordingController;
  draft: RecordedTestDraft;
  view: ReviewView;
  /** The chat has been asked for assertions. */
  isAwaiting: boolean;
}

export function DraftReview({ controller, draft, view, isAwaiting }: DraftReviewProps) {
  const { t } = useTranslator("home");
  const isExpanded = !view.isCollapsed;
  const agent = useAgentRequest("assertions");
  const isAnswered = useIsWaitingForUser(useAtomValue(selectedChatIdAtom));
  // Depends on the draft alone, so opening or closing the list does not generate the code again.
  const statements = useMemo(() => recordedBodyStatements(draft), [draft]);
  // Counts statements, not recorded actions. A draft whose only action is "back" has two,
  // `page.goto("/")` and `page.goBack()`, so the number can be higher than the one shown while
  // recording.
  const steps = t("tests.recording.stepCount", { count: statements.length });
  const name = draft.testName ?? t("tests.recording.untitledRecording");
  const toggleLabel = isExpanded
    ? t("tests.recording.hideRecordedSteps")
    : t("tests.recording.showRecordedSteps");

  const composePrompt = () => {
    const prompt = buildAssertionRequestPrompt(draft);
    // Checked before the flag is set; otherwise a draft that is too large would look as if the
    // chat were working on it. A prompt of exactly the limit still passes.
    if (prompt.length > chatTurnLimits.prompt) {
      showError(t("tests.recording.recordingTooLargeSend"));
      return undefined;
    }
    controller.setAwaitingAssertions(draft.draftId, true);
    // Names the draft by id, so a request that settles late cannot clear the flag of another draft
    // that is under review by then.
    return { prompt, onSettled: () => controller.setAwaitingAssertions(draft.draftId, false) };
  };

  // Being asked something by the chat matters only while a request is out, so the status tests
  // both flags before it falls back to the plain count. The list is numbered from 1, which the
  // prompt mentions because it counts from 0 itself. Its tabIndex lets the keyboard scroll a long
  // recording. Indexes serve as keys, since the statements of a draft keep their order.
  return (
    <>
      <div className="flex min-h-bar flex-wrap items-center justify-end gap-x-2 gap-y-1 px-2 py-1">
        <Tooltip text={toggleLabel}>
          <Button
            variant="ghost"
            size="sm"
            aria-label={`${name}: ${toggleLabel}`}
            aria-expanded={isExpanded}
            className="mr-auto max-w-full"
            onClick={() => controller.setReviewView({ isCollapsed: isExpanded })}
          >
            <Chevron open={isExpanded} />
            <span className={draft.testName ? "truncate text-1" : "text-3 italic"}>{name}</span>
          </Button>
        </Tooltip>
        <span role="status" className="flex text-small text-3">
          {isAwaiting && isAnswered ? (
            <Status variant="ask">{t("chat:waitingForYou")}</Status>
          ) : isAwaiting ? (
            <Status variant="busy">{t("tests.recording.askingAiAssertions")}</Status>
          ) : (
            t("tests.recording.recordedNotSavedYet", { steps })
          )}
        </span>
        <Button
          size="sm"
          variant={isAwaiting ? "line" : "ink"}
          onClick={() => agent.ask(composePrompt)}
        >
          {isAwaiting ? t("tests.recording.askAgain") : t("tests.recording.generateTestProposal")}
        </Button>
        <DiscardControl controller={controller} view={view} steps={steps} />
      </div>
      {isExpanded && (
        <ol
          aria-label={t("tests.recording.recordedSteps")}
          tabIndex={0}
          className="mx-2 mb-2 max-h-xs overflow-y-auto rounded-2 border bg-sunken py-2 pr-2.5 font-mono text-code"
        >
          {statements.map((code, index) => (
            <li key={index} className="flex gap-2">
              <span className="w-8 shrink-0 text-right text-3 select-none">{index + 1}</span>
              <code className="min-w-0 wrap-anywhere">
                <Statement code={code} />
              </code>
            </li>
          ))}
        </ol>
      )}
      {agent.dialog}
    </>
  );
}

/**
 * Discarding takes two steps: the icon button only raises the question, and the answer replaces it
 * in the same place.
 */
function DiscardControl({
  controller,
  view,
  steps,
}: Pick<DraftReviewProps, "controller" | "view"> & { steps: string }) {
  const { t } = useTranslator("home");
  // Touches this one flag; the controller merges it with the rest of the view.
  const setAsking = (isConfirmingDiscard: boolean) =>
    controller.setReviewView({ isConfirmingDiscard });
  if (!view.isConfirmingDiscard) {
    return (
      <IconButton label={t("tests.recording.discardRecording")} onClick={() => setAsking(true)}>
        <Trash2 />
      </IconButton>
    );
  }
  // Blur events bubble in React, so the handler sees focus leave either button. Moving from Keep
  // to Discard stays inside the span and keeps the question open. Moving elsewhere, or to nothing,
  // where `relatedTarget` is null and `contains` yields false, withdraws it. Keep takes the focus
  // at first, which makes that work from the start and lets Enter choose the harmless answer.
  return (
    <span
      className="flex gap-1"
      onBlur={({ currentTarget, relatedTarget }) =>
        setAsking(currentTarget.contains(relatedTarget))
      }
    >
      <Button size="sm" variant="danger-line" onClick={() => controller.discardDraft()}>
        {t("tests.recording.discard", { steps })}
      </Button>
      <Button size="sm" variant="ghost" autoFocus onClick={() => setAsking(false)}>
        {t("tests.recording.keep")}
      </Button>
    </span>
  );
}
