import { useAtomValue } from "jotai";
import type { ReactNode } from "react";
import { loadMarkdownView } from "#ui/kit/markdown.tsx";
import { composerArea } from "#ui/base/main-content.ts";
import { terminalOpenByChatAtom } from "#ui/base/state/panels.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { type CardViews, CardViewsContext } from "./cards/card-views.ts";
import { HasCodeContext } from "./has-code.ts";
import { MessagesList } from "./list/messages-list.tsx";
import { LeftoverFunctionsBanner } from "./leftover-functions-banner.tsx";
import { SupabaseLegacyKeyBanner } from "./supabase-legacy-key-banner.tsx";
import { type RenderTerminal, TerminalDrawer } from "./terminal-drawer.tsx";
import { useLoadMessages } from "./use-load-messages.ts";

interface ChatPanelProps {
  chatId: number | null;
  isChatProject?: boolean;
  header: ReactNode;
  /** Stands under the messages: tips and the input. */
  composer: ReactNode;
  terminal?: RenderTerminal;
  /** The version history; while there is one, it takes the place of everything under the header. */
  versionPane?: ReactNode;
  /** Must keep its identity. */
  cardViews?: CardViews;
}

const noCardViews: CardViews = {};

// Every chat shows Markdown, so its renderer loads while the messages do.
void loadMarkdownView();

/** The column of the chat page that holds the conversation. */
export function ChatPanel({
  chatId,
  isChatProject = false,
  header,
  composer,
  terminal,
  versionPane,
  cardViews = noCardViews,
}: ChatPanelProps) {
  const { t } = useTranslator("chat");
  useLoadMessages(chatId);
  const terminalOpenByChat = useAtomValue(terminalOpenByChatAtom);
  const showsTerminal = terminal && chatId !== null && terminalOpenByChat.get(chatId);
  return (
    <section
      {...composerArea}
      aria-label={t("transcript.chat")}
      className="@container flex h-full min-w-0 flex-col overflow-hidden"
    >
      {header}
      {versionPane ||
        (showsTerminal ? (
          <TerminalDrawer chatId={chatId} terminal={terminal} />
        ) : (
          <div className="flex min-h-0 flex-1 flex-col">
            <CardViewsContext value={cardViews}>
              <HasCodeContext value={!isChatProject}>
                <MessagesList key={chatId} chatId={chatId} />
              </HasCodeContext>
            </CardViewsContext>
            {/* Keeps as much space for a scrollbar as the messages, whose edges it shares. */}
            <div className="flex min-h-0 flex-col overflow-hidden [scrollbar-gutter:stable]">
              <div className="mx-auto flex w-full max-w-2xl min-h-0 flex-col gap-2 pr-1 pb-3 pl-3">
                <SupabaseLegacyKeyBanner />
                <LeftoverFunctionsBanner />
                {composer}
              </div>
            </div>
          </div>
        ))}
    </section>
  );
}
