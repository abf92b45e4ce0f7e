/*
 * Ends the plan panel with two buttons that accept the plan, or with one line that says it was
 * accepted. Which of them shows follows from three sources: the chat's hand-off snapshot, the hash
 * of the plan on screen and the host's saved status. A press moves the open comments into the
 * plan, stores the choice of chat and then starts the hand-off, in this order. The outcome comes
 * back through the snapshot and not from the call.
 */
import { useAtom, useStore } from "jotai";
import { Check } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import {
  isPlanHandoffBusy,
  useAcceptPlan,
  usePlanHandoffSnapshot,
  usePlanHash,
} from "#ui/shared/plan-handoff/use-plan-handoff.ts";
import { withEntry } from "#ui/base/state/collections.ts";
import { type ChatPlan, planAcceptInNewChatAtom } from "#ui/base/state/plans.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { takeCommentsIntoPlan } from "./use-plan-comments.ts";

interface PlanFooterProps {
  appId: number;
  chatId: number;
  plan: ChatPlan;
  /** The host has stored this very plan as accepted. */
  isSavedAsAccepted: boolean;
}

/** Lets the user accept the plan, and tells what became of it. */
export function PlanFooter({ appId, chatId, plan, isSavedAsAccepted }: PlanFooterProps) {
  const { t } = useTranslator("home");
  const store = useStore();
  const handoff = usePlanHandoffSnapshot(chatId);
  const hash = usePlanHash(plan);
  const { isStreaming } = useChatStream();
  const { acceptPlan } = useAcceptPlan();
  const [choices, setChoices] = useAtom(planAcceptInNewChatAtom);
  const [isAccepting, setAccepting] = useState(false);
  // The chat may have had another plan before, which says nothing about this one.
  const isOfThisPlan = handoff.planHash === null || handoff.planHash === hash;
  const phase = isOfThisPlan ? handoff.phase : "idle";
  const hasFailed = phase === "failed";

  const accept = (inNewChat: boolean) => {
    setAccepting(true);
    // acceptPlan is given only ids, so the comments have to be in the stored plan before it is
    // called.
    takeCommentsIntoPlan(store, chatId);
    // The choice isn't passed to acceptPlan either. It is kept for each chat, and
    // describeAcceptance words the result by it later.
    setChoices((all) => withEntry(all, chatId, inNewChat));
    // A failure of the hand-off itself shows through the snapshot.
    acceptPlan({ chatId, appId })
      .catch((error: unknown) => console.error("Failed to accept the plan", error))
      .finally(() => setAccepting(false));
  };

  // While idle, the host's record decides. Any other phase but "cancelled" counts as accepted, and
  // that includes "failed", which is why the markup asks for hasFailed first.
  const isAccepted = phase === "idle" ? isSavedAsAccepted : phase !== "cancelled";
  // Looks at the whole hand-off and not at phase, so one that still runs for the chat's former
  // plan blocks the buttons too.
  const disabled = isStreaming || isAccepting || isPlanHandoffBusy(handoff);
  // Without the hash it can't be told whether a hand-off belongs to this plan, so nothing is
  // offered yet.
  if (!hash) return null;
  return (
    <footer className="flex shrink-0 flex-wrap items-center gap-2 border-t px-4 py-3 *:h-auto *:min-h-control *:shrink *:whitespace-normal">
      {hasFailed && (
        <Status variant="danger" className="w-full">
          {t("preview.planPanel.startFailed", {
            failure: handoff.failure ?? phrase("home:preview.planPanel.couldNotStart"),
          })}
        </Status>
      )}
      {!hasFailed && isAccepted ? (
        <Status variant="ok" className="h-control font-medium">
          {t(describeAcceptance(choices.get(chatId)))}
        </Status>
      ) : (
        <>
          <Button
            variant="ask"
            disabled={disabled}
            data-testid="accept-plan-new-chat"
            onClick={() => accept(true)}
          >
            {!hasFailed && <Check />}
            {hasFailed
              ? t("preview.planPanel.retryInNewChat")
              : t("preview.planPanel.acceptPlanStartNew")}
          </Button>
          <Button
            disabled={disabled}
            data-testid="accept-plan-continue-here"
            onClick={() => accept(false)}
          >
            {hasFailed
              ? t("preview.planPanel.retryInChat")
              : t("preview.planPanel.acceptPlanContinueHere")}
          </Button>
        </>
      )}
    </footer>
  );
}

/**
 * With no choice stored for the chat, as when the plan arrives from the host already accepted, it
 * names no chat at all.
 */
function describeAcceptance(inNewChat: boolean | undefined): Phrase {
  if (inNewChat === undefined) return phrase("home:preview.planPanel.planAccepted");
  return inNewChat
    ? phrase("home:preview.planPanel.startedInNewChat")
    : phrase("home:preview.planPanel.startedInThisChat");
}
