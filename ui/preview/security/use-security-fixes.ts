/*
 * Starts, reruns and opens the chats in which findings of a security review get fixed. The
 * exported hook holds the user's selection and the last fix made from a selection, while the inner
 * hook finds or creates a chat, opens it and streams the prompt. A Fix links the two: its
 * callbacks carry the start and the end of a turn back into the state that the table shows.
 * Starting needs a review; a rerun goes straight to a chat whose id the caller already has.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { useRef, useState } from "react";
import type { SecurityFinding, SecurityReview } from "#bridge/contracts/security.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showInfo } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { buildSecurityFixPrompt, type ReviewedFinding, securityFindingKey } from "./findings.ts";
import { securityClient, useOpenChat } from "./use-security-review.ts";

interface Fix {
  findings: SecurityFinding[];
  setFixing(isFixing: boolean): void;
  /** Called when the turn that the fix started has ended. */
  onSettled?(): void;
}

/** What the user has chosen in one review; another review starts afresh. */
interface Choice {
  reviewChatId: number | undefined;
  /**
   * Keys as securityFindingKey makes them. An empty set means that a fix takes all the findings.
   */
  selectedKeys: ReadonlySet<string>;
  lastFix?: { chatId: number; findings: SecurityFinding[] };
}

export type SecurityFixes = ReturnType<typeof useSecurityFixes>;

/** Fixes one finding of a review, or a selection of them, each in a chat of its own. */
export function useSecurityFixes(appId: number, review: SecurityReview | undefined) {
  const chats = useFixChats(appId, review?.chatId);
  const [fixingFindingKey, setFixingFindingKey] = useState<string>();
  const [isFixingSelected, setFixingSelected] = useState(false);
  const fresh: Choice = { reviewChatId: review?.chatId, selectedKeys: new Set() };
  const [choice, setChoice] = useState(fresh);
  // A choice made for review chat 5 no longer counts once the review has chat 8: the ids differ,
  // so the empty one is used. No effect has to reset the state.
  const { selectedKeys, lastFix } = choice.reviewChatId === review?.chatId ? choice : fresh;
  // Drops the last fix, and the selection with it, so that its show and rerun actions don't point
  // to a deleted chat.
  useEntityDeletedHandler("chat", (id) =>
    setChoice((latest) => (latest.lastFix?.chatId === id ? fresh : latest)),
  );

  const fixOf = (finding: SecurityFinding): Fix => ({
    findings: [finding],
    setFixing: (isFixing) =>
      setFixingFindingKey(isFixing ? securityFindingKey(finding) : undefined),
  });

  async function fixSelected(): Promise<void> {
    const isChosen = (finding: SecurityFinding) =>
      selectedKeys.size === 0 || selectedKeys.has(securityFindingKey(finding));
    const findings = review?.findings.filter(isChosen) ?? [];
    // Runs when the turn ends, many renders later, so it works on the latest choice and empties
    // only the selection. A chat that already existed gets no turn here, and the selection then
    // stays.
    const onSettled = () => setChoice((latest) => ({ ...latest, selectedKeys: new Set() }));
    const chatId = await chats.start({ findings, setFixing: setFixingSelected, onSettled });
    // Without a review or after a failure there is no chat id, and an earlier last fix remains.
    if (chatId !== undefined) setChoice({ ...fresh, selectedKeys, lastFix: { chatId, findings } });
  }

  return {
    isFixing: (finding: SecurityFinding) => securityFindingKey(finding) === fixingFindingKey,
    fix: (finding: ReviewedFinding) => void chats.start(fixOf(finding)),
    rerun: (chatId: number, finding: ReviewedFinding) => chats.run(chatId, fixOf(finding)),
    show: chats.show,

    selectedKeys,
    select: (keys: ReadonlySet<string>) => setChoice({ ...fresh, selectedKeys: keys }),
    isFixingSelected,
    fixSelected: () => void fixSelected(),
    lastFix: lastFix && {
      count: lastFix.findings.length,
      onShow: () => chats.show(lastFix.chatId),
      // Passes no onSettled, so the end of a rerun leaves the current selection alone.
      onRerun: () =>
        chats.run(lastFix.chatId, { findings: lastFix.findings, setFixing: setFixingSelected }),
    },
  };
}

function useFixChats(appId: number, reviewChatId: number | undefined) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const beginOpening = useOpenChat(appId);
  const { streamMessage } = useChatStream({ hasChatId: false });
  // A ref, because a second call must see the id at once and not after the next render. It allows
  // one turn per chat from this hook.
  const chatsInFlight = useRef(new Set<number>());
  const { mutateAsync: getOrCreateChat } = useMutation({
    mutationFn: (input: Parameters<typeof securityClient.getOrCreateSecurityFixChat>[0]) =>
      securityClient.getOrCreateSecurityFixChat(input),
    // The review names the chat of each finding.
    onSuccess: () =>
      queryClient.invalidateQueries({ queryKey: queryKeys.securityReview.byApp({ appId }) }),
  });

  function run(
    chatId: number,
    { findings, setFixing, onSettled }: Fix,
    openChat = beginOpening(),
  ): void {
    if (chatsInFlight.current.has(chatId)) return;
    chatsInFlight.current.add(chatId);
    setFixing(true);
    // Opened before streaming, so the user sees the turn from its start.
    openChat(chatId);
    streamMessage({
      prompt: buildSecurityFixPrompt(findings),
      chatId,
      onSettled() {
        chatsInFlight.current.delete(chatId);
        setFixing(false);
        onSettled?.();
      },
    });
  }

  /** A chat that these findings already have is only opened. Returns the chat. */
  async function start(fix: Fix): Promise<number | undefined> {
    if (reviewChatId === undefined) return undefined;
    // Set before the request, so the finding already shows as being fixed while its chat is made.
    fix.setFixing(true);
    // Taken before the await, because it records the location at the time of the click. Afterwards
    // it would record wherever the user has gone since.
    const openChat = beginOpening();
    try {
      const { chatId, created } = await getOrCreateChat({
        appId,
        reviewChatId,
        findings: fix.findings,
      });
      // A new chat keeps the mark until its turn settles; an existing one gets no prompt, so the
      // mark is taken off right here.
      if (created) run(chatId, fix, openChat);
      else {
        openChat(chatId);
        fix.setFixing(false);
      }
      return chatId;
    } catch (error) {
      showError(t("preview.securityReview.failedCreateFixChat", { error: errorMessage(error) }));
      fix.setFixing(false);
      return undefined;
    }
  }

  function show(chatId: number): void {
    beginOpening()(chatId);
    showInfo(t("preview.securityReview.openedFixChat"));
  }

  return { start, run, show };
}
