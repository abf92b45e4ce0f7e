/*
 * Draws the cards for searching chats, reading one and exploring the history. Each component takes
 * the attributes it needs out of properties and hands the rest of its input, with content and
 * state, to ResultCard, adding its own texts and icon. Attributes are text or missing, so counts
 * pass through Number before they are translated.
 */
import { History, MessageSquareText, MessagesSquare } from "lucide-react";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ResultCard } from "./frame/result-card.tsx";
import type { CardInput } from "./frame/card-input.ts";
import { useSelfFolding } from "./frame/use-fold.ts";

export function SearchChatsCard({ properties, ...input }: CardInput) {
  const { t } = useTranslator("chat");
  const { query = "", "result-count": count, "index-status": indexStatus } = properties;
  // A count of "0" is a result and reads "0 chats"; only a missing one, or a search that still
  // runs, shows none.
  const hasCount = count !== undefined && input.state !== "pending";
  return (
    <ResultCard
      {...input}
      icon={<MessagesSquare />}
      accentColor="violet"
      badge={t("searchChatsTool.badge")}
      title={`"${query}"`}
      statistics={hasCount && t("searchChatsTool.chatCount", { count: Number(count) })}
      note={indexStatus === "indexing" && t("searchChatsTool.stillIndexing")}
      labels={{
        pending: t("searchChatsTool.searching"),
        aborted: t("searchChatsTool.didNotFinish"),
      }}
      data-testid="velkrin-studio-search-chats"
    />
  );
}

export function ReadChatCard({
  properties: { title, range, "chat-id": chatId = "" },
  ...input
}: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <ResultCard
      {...input}
      icon={<MessageSquareText />}
      accentColor="violet"
      badge={t("readChatTool.badge")}
      title={title || t("readChatTool.chatNumber", { chatId })}
      statistics={range && t("readChatTool.messagesRange", { range })}
      labels={{ pending: t("readChatTool.reading"), aborted: t("readChatTool.didNotFinish") }}
      data-testid="velkrin-studio-read-chat"
    />
  );
}

export function ExploreChatHistoryCard({
  properties: { query, chats, evidence, outcome },
  ...input
}: CardInput) {
  const { t } = useTranslator("chat");
  const isPending = input.state === "pending";
  // Only the outcome "complete" turns this flag off once the call is no longer pending. A missing
  // outcome counts as not complete.
  const fold = useSelfFolding(isPending || outcome !== "complete");
  // Either count may be missing and then reads as 0. If both are, the statistics below are left
  // out altogether.
  const counts = [
    t("exploreChatHistory.chatCount", { count: Number(chats ?? 0) }),
    t("exploreChatHistory.evidenceCount", { count: Number(evidence ?? 0) }),
  ];
  // Outcomes other than these two give false, which React renders as nothing.
  const note =
    outcome === "partial" ? (
      <span className="text-warn">{t("exploreChatHistory.partial")}</span>
    ) : (
      outcome === "no_match" && t("exploreChatHistory.noRelevantHistory")
    );
  return (
    <ResultCard
      {...input}
      fold={fold}
      icon={<History />}
      accentColor="purple"
      badge={t("exploreChatHistory.badge")}
      title={query ? `"${query}"` : t("exploreChatHistory.title")}
      statistics={(chats || evidence) && counts.join(" · ")}
      note={!isPending && note}
      labels={{
        pending: t("exploreChatHistory.exploring"),
        aborted: t("exploreChatHistory.didNotFinish"),
        error: t("exploreChatHistory.failed"),
      }}
      language="markdown"
      data-testid="velkrin-studio-explore-chat-history"
    />
  );
}
