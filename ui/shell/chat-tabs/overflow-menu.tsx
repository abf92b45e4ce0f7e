/*
 * Draws a chevron button and the menu behind it, where chats without a place in the strip can be
 * opened or closed. It holds no state: the strip passes in the chats past its visible count, and
 * clicks go to the shared tab actions, whose changes come back as a new list.
 */
import { ChevronDown, X } from "lucide-react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { Avatar } from "#ui/kit/avatar.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { initialsOf } from "#ui/shared/avatar.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ChatTabActivityIndicator } from "./activity-indicator.tsx";
import type { ChatTabs } from "./services.ts";

/**
 * Limits the entries, not the count in the button's label: for 11 chats the label gets 11 and the
 * menu lists the first 8.
 */
const mostEntries = 8;

interface OverflowMenuProps {
  chats: readonly ChatListItem[];
  appNameOf: (appId: number) => string;
  tabs: ChatTabs;
}

/** The tabs for which the strip has no space. */
export function OverflowMenu({ chats, appNameOf, tabs: { window, actions } }: OverflowMenuProps) {
  const { t } = useTranslator("chat");
  return (
    <Menu
      align="end"
      className="max-w-md"
      trigger={
        <IconButton label={t("openOverflowTabs", { count: chats.length })} className="mr-1 mb-1">
          <ChevronDown />
        </IconButton>
      }
    >
      {chats.slice(0, mostEntries).map((chat) => {
        const appName = appNameOf(chat.appId);
        // A title of blanks trims to an empty string, which `||` replaces and `??` would keep.
        const title = chat.title?.trim() || t("newChat");
        return (
          <MenuItem
            key={chat.id}
            icon={<Avatar initials={initialsOf(appName)} />}
            description={appName}
            onClick={() => {
              // Moved before it is activated, so that the chat has a visible tab by the time it is
              // selected.
              actions.moveToFront(chat.id);
              actions.activate(chat);
            }}
            onAuxClick={(event) => {
              // The browser sends this event for the right button too; 1 is the middle one.
              if (event.button === 1) actions.close(chat.id);
            }}
          >
            <span className="flex items-center gap-2">
              <span className="own-direction min-w-0 flex-1 truncate">{title}</span>
              <ChatTabActivityIndicator chatId={chat.id} chatStreams={window.chatStreams} />
              <IconButton
                size="xs"
                label={t("closeChatTab", { title })}
                tabIndex={-1}
                onClick={(event) => {
                  // Otherwise the click would bubble to the menu item, which would activate the
                  // chat that is being closed.
                  event.stopPropagation();
                  actions.close(chat.id);
                }}
              >
                <X />
              </IconButton>
            </span>
          </MenuItem>
        );
      })}
    </Menu>
  );
}
