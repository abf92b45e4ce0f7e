/*
 * Shows the two ends of planning in a chat: the card of a plan being written, and the card of a
 * plan that was accepted. The first waits until the plan is complete before it looks for a saved
 * one and offers to open it in the preview panel. The second draws no state from its own input: it
 * reads the handoff of the selected chat and shows failure, preparation or start accordingly.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { CircleCheck, CircleX, ClipboardList, Eye, Info } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useSavedChatPlan } from "#ui/base/data/use-chat-plan.ts";
import {
  isPlanHandoffBusy,
  usePlanHandoffSnapshot,
} from "#ui/shared/plan-handoff/use-plan-handoff.ts";
import { showPreviewModeAtom } from "#ui/base/state/panels.ts";
import { planAcceptInNewChatAtom } from "#ui/base/state/plans.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardFact, ToolCardLines, ToolCardNote, ToolCardTitle } from "./frame/card-texts.tsx";
import { ToolCard, ToolCardHeader, ToolCardStatus } from "./frame/tool-card.tsx";

export function WritePlanCard({ properties: { title, summary, complete }, state }: CardInput) {
  const { t } = useTranslator("chat");
  // Properties are text, so "false" is compared as a string; a missing value counts as complete. A
  // finished state with complete "false" still shows as generating.
  const isGenerating = state === "pending" || complete === "false";
  // The lookup of the saved plan is off while the plan is still being written.
  const { savedPlan, hasPlanInMemory } = useSavedChatPlan({ enabled: !isGenerating });
  // The summary starts hidden and has its own switch, since this card has no fold.
  const [showsSummary, setShowsSummary] = useState(false);
  const showPreviewMode = useSetAtom(showPreviewModeAtom);
  // A plan in memory or a saved one is enough. With neither, the header's end stays empty once
  // generating is over.
  const viewButton = (hasPlanInMemory || savedPlan) && (
    <Button size="sm" onClick={() => showPreviewMode("plan")}>
      <Eye />
      {t("transcript.cards.viewPlan")}
    </Button>
  );
  return (
    <ToolCard state={isGenerating ? "pending" : "finished"}>
      <ToolCardHeader
        icon={<ClipboardList />}
        end={
          isGenerating ? (
            <ToolCardStatus pending={t("transcript.cards.generatingPlan")} />
          ) : (
            viewButton
          )
        }
      >
        <ToolCardTitle>{title || t("transcript.cards.implementationPlan")}</ToolCardTitle>
        {summary && (
          <IconButton
            size="sm"
            label={
              showsSummary ? t("transcript.cards.hideSummary") : t("transcript.cards.showSummary")
            }
            className="-outline-offset-2"
            onClick={() => setShowsSummary(!showsSummary)}
          >
            <Info />
          </IconButton>
        )}
      </ToolCardHeader>
      <ToolCardLines>
        {showsSummary && <ToolCardNote className="own-direction">{summary}</ToolCardNote>}
      </ToolCardLines>
    </ToolCard>
  );
}

/** Follows an accepted plan until the turn that carries it out has started. */
export function ExitPlanCard({ properties: { notes } }: CardInput) {
  const { t } = useTranslator("chat");
  // The card follows whichever chat is selected, so the choice and the handoff below are both
  // looked up by this id.
  const chatId = useAtomValue(selectedChatIdAtom);
  const choices = useAtomValue(planAcceptInNewChatAtom);
  // Chooses between the two pairs of texts below; without a chat, or without a recorded choice,
  // the texts for the same chat are used.
  const inNewChat = chatId !== null && choices.get(chatId);
  const handoff = usePlanHandoffSnapshot(chatId);

  // Returns only after all hooks have run, so their order stays the same when a handoff turns to
  // failed. A failure without its own text gets the general one.
  if (handoff.phase === "failed")
    return (
      <ToolCard accentColor="red" showAccent>
        <ToolCardHeader icon={<CircleX />}>
          <ToolCardTitle>{t("transcript.cards.failedStartPlanImplementation")}</ToolCardTitle>
        </ToolCardHeader>
        <ToolCardLines>
          <ToolCardNote>
            {handoff.failure ?? t("transcript.cards.planImplementationCouldNot")}
          </ToolCardNote>
        </ToolCardLines>
      </ToolCard>
    );

  // The first text is for the time the handoff is busy, the second for afterwards.
  const [preparing, started] = inNewChat
    ? [t("transcript.cards.preparingNewChat"), t("transcript.cards.openingNewChatImplementation")]
    : [
        t("transcript.cards.preparingImplementation"),
        t("transcript.cards.continuingImplementationInChat"),
      ];
  return (
    <ToolCard accentColor="green">
      <ToolCardHeader icon={<CircleCheck />}>
        <ToolCardTitle className="shrink-0">{t("transcript.cards.planAccepted")}</ToolCardTitle>
        <ToolCardFact className="shrink">
          {isPlanHandoffBusy(handoff) ? (
            <>
              {preparing}
              <GrowingDots />
            </>
          ) : (
            started
          )}
        </ToolCardFact>
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote className="own-direction">{notes}</ToolCardNote>
      </ToolCardLines>
    </ToolCard>
  );
}

function GrowingDots() {
  const [count, setCount] = useState(1);
  useEffect(() => {
    // The count runs 1, 2, 3, 4 and back to 1, as 4 % 4 + 1 is 1; a round takes 1.6 seconds. The
    // updater form lets the effect run once and still see the latest count.
    const timer = setInterval(() => setCount((last) => (last % 4) + 1), 400);
    // Without this the timer would go on after the dots are gone.
    return () => clearInterval(timer);
  }, []);
  return ".".repeat(count);
}
