import { useLocation } from "@tanstack/react-router";
import { atom, useAtomValue } from "jotai";
import { type ComponentProps, useMemo } from "react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { Avatar } from "#ui/kit/avatar.tsx";
import { StripTab } from "#ui/kit/strip-tab.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { initialsOf } from "#ui/shared/avatar.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ChatTabActivityIndicator } from "./activity-indicator.tsx";
import { truncateTabTitle } from "./order.ts";
import type { ChatTabs } from "./services.ts";

interface ChatTabProps extends Omit<ComponentProps<typeof StripTab>, "onSelect" | "onClose"> {
  chat: ChatListItem;
  appName: string;
  tabs: ChatTabs;
}

/** One tab. A press selects it at once, without waiting for the button to come up again. */
export function ChatTab({ chat, appName, tabs, ...props }: ChatTabProps) {
  const { t } = useTranslator("chat");
  const { window, actions } = tabs;
  const isSelected = useAtomValue(
    useMemo(() => atom((get) => get(selectedChatIdAtom) === chat.id), [chat.id]),
  );
  // On the other pages the last chat is still the selected one, but no tab belongs to them.
  const isChatPage = useLocation({ select: ({ pathname }) => pathname === "/chat" });
  const title = chat.title?.trim() || t("newChat");
  return (
    <Tooltip
      text={
        <span>
          <b className="font-semibold">{appName}</b>
          <br />
          {truncateTabTitle(title)}
        </span>
      }
    >
      <StripTab
        {...props}
        active={isSelected && isChatPage}
        icon={<Avatar initials={initialsOf(appName)} />}
        trailing={<ChatTabActivityIndicator chatId={chat.id} chatStreams={window.chatStreams} />}
        closeLabel={t("closeChatTab", { title })}
        onSelect={() => actions.activate(chat)}
        onClose={() => actions.close(chat.id)}
        onPointerDown={(event) => {
          const isOnClose = (event.target as Element).closest("[aria-current]") === null;
          if (event.button === 0 && !isOnClose) actions.activate(chat);
        }}
        onFocus={({ target, currentTarget, relatedTarget }) => {
          // The press has already shown the chat, whose composer took the focus. It gets it back when the
          // press ends: a focus that moves during the press would suppress a drag.
          if (target.matches(":focus-visible")) return;
          const ended = new AbortController();
          const giveBack = () => {
            ended.abort();
            (relatedTarget as HTMLElement | null)?.focus();
          };
          for (const end of ["click", "dragend"])
            currentTarget.addEventListener(end, giveBack, ended);
        }}
        onAuxClick={(event) => {
          if (event.button === 1) actions.close(chat.id);
        }}
      >
        {/* Where both don't fit, the app's name wraps out of view: its icon says enough. */}
        <span className="flex h-[1lh] flex-row-reverse flex-wrap justify-end gap-x-1.5 overflow-clip">
          <span className="own-direction max-w-full truncate">{title}</span>{" "}
          <span className="own-direction font-normal text-3">{appName}</span>
        </span>
      </StripTab>
    </Tooltip>
  );
}
