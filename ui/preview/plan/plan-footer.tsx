import { useAtom } from "jotai";
import { Check } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useChatStream } from "#ui/machines/chat-stream/use-chat-stream.ts";
import {
  isPlanHandoffBusy,
  useAcceptPlan,
  usePlanHandoffSnapshot,
  usePlanHash,
} from "#ui/shared/use-plan-handoff.ts";
import { withEntry } from "#ui/base/state/collections.ts";
import { type ChatPlan, planAcceptInNewChatAtom } from "#ui/base/state/plans.ts";

interface PlanFooterProps {
  appId: number;
  chatId: number;
  plan: ChatPlan;
  /** The host has stored this very plan as accepted. */
  isSavedAsAccepted: boolean;
}

/** Lets the user accept the plan, and tells what became of it. */
export function PlanFooter({ appId, chatId, plan, isSavedAsAccepted }: PlanFooterProps) {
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
    setChoices((all) => withEntry(all, chatId, inNewChat));
    // A failure of the hand-off itself shows through the snapshot.
    acceptPlan({ chatId, appId })
      .catch((error: unknown) => console.error("Failed to accept the plan", error))
      .finally(() => setAccepting(false));
  };

  const isUnderWay = phase !== "idle" && phase !== "cancelled";
  const disabled = isStreaming || isAccepting || isPlanHandoffBusy(handoff);
  if (!hash) return null;
  return (
    <footer className="flex shrink-0 flex-wrap items-center gap-2 border-t px-4 py-3">
      {hasFailed && (
        <Status variant="danger" className="w-full">
          Failed to start implementation:{" "}
          {handoff.failure ?? "Plan implementation could not be started."}
        </Status>
      )}
      {!hasFailed && (isUnderWay || isSavedAsAccepted) ? (
        <Status variant="ok" className="h-control font-medium">
          {describeAcceptance(choices.get(chatId))}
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
            {hasFailed ? "Retry in a new chat" : "Accept plan and start a new chat"}
          </Button>
          <Button
            disabled={disabled}
            data-testid="accept-plan-continue-here"
            onClick={() => accept(false)}
          >
            {hasFailed ? "Retry in this chat" : "Accept plan and continue here"}
          </Button>
        </>
      )}
    </footer>
  );
}

function describeAcceptance(inNewChat: boolean | undefined): string {
  if (inNewChat === undefined) return "Plan accepted";
  return `Plan accepted — implementation started in ${inNewChat ? "a new chat" : "this chat"}`;
}
