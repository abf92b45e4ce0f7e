/*
 * Shows cards for work that the chat reports on: general status, the summary of a long chat, a
 * pause at the step limit, and the setup of a server layer. Each derives its look from the state
 * it is given. The pause card is the one that acts: its button sends a new message to the selected
 * chat and, when that answer ends well, may set a paused queue going again.
 */
import { useAtomValue, useStore } from "jotai";
import {
  CircleCheck,
  CirclePause,
  CircleX,
  Layers,
  Play,
  Server,
  TriangleAlert,
} from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import type { Hue } from "#ui/kit/hue.ts";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput, CardState } from "./frame/card-input.ts";
import { ToolCardLines, ToolCardNote, ToolCardOutput, ToolCardTitle } from "./frame/card-texts.tsx";
import {
  didNotFinish,
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
  ToolCardStatus,
} from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

/**
 * As a Record over CardState this must name every state, so a new one without a look does not
 * compile. Pending and warning share amber and differ by icon, while aborted and error look the
 * same.
 */
const statusLooks: Record<CardState, { hue: Hue; icon: ReactNode }> = {
  pending: { hue: "amber", icon: <Spinner /> },
  warning: { hue: "amber", icon: <TriangleAlert /> },
  aborted: { hue: "red", icon: <CircleX /> },
  error: { hue: "red", icon: <CircleX /> },
  finished: { hue: "green", icon: <CircleCheck /> },
};

/**
 * The accent is shown for every state but finished. The hue is also what picks the title's text
 * color, so aborted and error titles change together.
 */
export function StatusCard({ properties: { title }, content, state }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  const { hue, icon } = statusLooks[state];
  return (
    <ToolCard accentColor={hue} state={state} showAccent={state !== "finished"} fold={fold}>
      <ToolCardHeader icon={icon}>
        <ToolCardTitle className={cn(hue === "red" && "text-2")}>
          {title || t("transcript.cards.processing")}
        </ToolCardTitle>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardOutput>{content}</ToolCardOutput>
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * Leaves the finished summary open for a moment before it folds.
 */
const foldSummaryAfterMs = 600;

/** The summary that replaces the earlier part of a long chat. */
export function CompactionCard({ content, state }: CardInput) {
  const { t } = useTranslator("chat");
  const isPending = state === "pending";
  // A finished one starts closed: folding by itself would move a list that is being read.
  const fold = useFold(isPending);
  // Taken out so that the effect below depends on the setter and not on the whole fold object.
  const { setExpanded } = fold;
  // useState keeps the value of the first render, so this still says true after the summary has
  // finished.
  const [wasPending] = useState(isPending);
  useEffect(() => {
    // A card that was finished when it appeared never sets the timer. One that went from pending
    // to finished passes here and closes after 600 ms.
    if (isPending || !wasPending) return undefined;
    const timer = setTimeout(() => setExpanded(false), foldSummaryAfterMs);
    // Stops the timer if the card goes away, or turns pending again, before it has fired.
    return () => clearTimeout(timer);
  }, [isPending, wasPending, setExpanded]);
  return (
    <ToolCard state={state} fold={fold}>
      <ToolCardHeader icon={isPending ? <Spinner /> : <Layers />}>
        <ToolCardTitle>
          {t(`transcript.cards.${isPending ? "compacting" : "compacted"}Conversation`)}
        </ToolCardTitle>
      </ToolCardHeader>
      <ToolCardBody>
        {content ? (
          <MarkdownText
            text={content}
            streaming={isPending}
            className="max-h-md overflow-y-auto px-1 text-ui"
          />
        ) : (
          isPending && (
            <ToolCardNote className="px-1 italic">
              {t("transcript.cards.generatingSummary")}
            </ToolCardNote>
          )
        )}
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * The steps only fill the title, with "50" when the property is missing. The button to go on is
 * offered in the finished state alone.
 */
export function StepLimitCard({ properties: { steps = "50" }, content, state }: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <ToolCard accentColor="amber" state={state}>
      <ToolCardHeader icon={<CirclePause />} end={state === "finished" && <ContinueButton />}>
        <ToolCardTitle>{t("transcript.cards.pausedAfterToolCalls", { steps })}</ToolCardTitle>
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote>{content}</ToolCardNote>
      </ToolCardLines>
    </ToolCard>
  );
}

// Not translated: the model reads it.
const continuePrompt = "Continue";
/** By its command, a security review keeps its task, and the form in which the panel reads its findings. */
const continueReviewPrompt = "/security-review Go on, and write all findings in your answer.";

function ContinueButton() {
  const { t } = useTranslator("chat");
  const chatId = useAtomValue(selectedChatIdAtom);
  const store = useStore();
  const { streamMessage } = useChatStream();
  const manager = useChatStreamManager();
  const [isSending, setSending] = useState(false);
  const goOn = () => {
    // Without a selected chat there is nowhere to send, so the button does nothing and does not
    // turn busy.
    if (chatId === null) return;
    setSending(true);
    // Read from the store at the click: subscribing would redraw the button with each change of
    // the messages.
    const messages = store.get(chatMessagesAtom).get(chatId);
    // The last message of the user tells what was paused. The prompt for going on with a review
    // starts with the same command, so a review that pauses a second time is recognized again.
    const lastPrompt = messages?.findLast(({ role }) => role === "user")?.content;
    streamMessage({
      chatId,
      prompt: lastPrompt?.startsWith("/security-review") ? continueReviewPrompt : continuePrompt,
      // Runs when the turn has ended, well or not. Only a success that did not stop at the limit
      // again may resume the queue; otherwise it stays as it is.
      onSettled: ({ success, pausedByStepLimit }) => {
        // Done before the checks below, so the button is freed after a failure too.
        setSending(false);
        // The queue has moved on since this render, so its state is read again.
        if (success && !pausedByStepLimit && manager.getSnapshot(chatId).queuePaused)
          manager
            .dispatchQueueEvent(chatId, { type: "RESUME_QUEUE", reason: "answer" })
            .catch(showError);
      },
    });
  };
  return (
    <Button size="sm" busy={isSending} onClick={goOn}>
      {!isSending && <Play />}
      {t("transcript.cards.continue")}
    </Button>
  );
}

/**
 * The title for states without an entry in the table below, such as finished.
 */
const addedNitro = phrase("chat:transcript.cards.addedNitroServerLayer");
const nitroTitles: Partial<Record<CardState, Phrase>> = {
  pending: phrase("chat:transcript.cards.addingNitroServerLayer"),
  aborted: phrase("chat:transcript.cards.nitroServerLayerSetup"),
};

/**
 * The pending and finished labels of the status are empty, as the title already tells them apart.
 * The hint about the API routes waits for the finished state.
 */
export function EnableNitroCard({ state }: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <ToolCard accentColor="emerald" state={state}>
      <ToolCardHeader
        icon={<Server />}
        end={<ToolCardStatus pending="" finished="" aborted={didNotFinish} />}
      >
        <ToolCardBadge>{t("transcript.cards.serverLayer")}</ToolCardBadge>
        <ToolCardTitle>{t(nitroTitles[state ?? "finished"] ?? addedNitro)}</ToolCardTitle>
      </ToolCardHeader>
      {state === "finished" && (
        <ToolCardLines>
          <span className="text-small text-2">
            {richText(t("transcript.cards.apiRoutesLiveUnder"), {
              code: <code className="rounded-1 bg-select px-1" />,
            })}
          </span>
        </ToolCardLines>
      )}
    </ToolCard>
  );
}
