/*
 * Renders one chat as a row that selects it, with a star and a menu laid over its right end. The
 * state from `useRowActivity` ties the two components together: the wrapper's events feed it, the
 * row derives its padding and highlight from it, and the controls read it to decide what to show.
 * The controls are mounted with the first activity, or at once for a favourite, and then stay.
 * They are siblings of the `NavRow`, not children, so a click on them does not also select the
 * chat.
 */
import { EllipsisVertical, Star } from "lucide-react";
import { memo } from "react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import "./star-pop.css";
import { ChatAge } from "./chat-age.tsx";
import { ChatMenuItems } from "./chat-menu-items.tsx";
import { useFavoriteToggle } from "./use-favorite-toggle.ts";
import { type RowActivity, useRowActivity } from "./use-row-activity.ts";

interface ChatRowProps {
  chat: ChatListItem;
  title: string;
  isSelected: boolean;
  /**
   * `memo` compares the props shallowly, so the callbacks have to keep their identity between
   * renders if an unchanged row is to be skipped.
   */
  onSelect: (chat: { chatId: number; appId: number }) => void;
  onRename: (chat: ChatListItem) => void;
  onDelete: (chat: ChatListItem) => void;
  /** Tells screen readers what has happened. */
  announce: (message: string) => void;
}

/** One chat in the sidebar. Its star and its menu show up when the user comes near. */
export const ChatRow = memo(function ChatRow({
  chat,
  title,
  isSelected,
  onSelect,
  ...actions
}: ChatRowProps) {
  // Held here and not in the controls, because the events come from the wrapper, which exists
  // before the controls are mounted.
  const activity = useRowActivity();
  const { isActive, hasKeyboardFocus, wasActive } = activity;
  const { isFavorite } = chat;
  // Decides whether the title must leave room for two buttons. A hovered chat that is no favourite
  // shows just the menu button, so `pr-8` is enough; a hovered favourite shows star and menu and
  // gets `pr-setting` as well. A favourite at rest has just its star, so `pr-8` is enough again.
  const hasTwoControls = isActive && (isFavorite || hasKeyboardFocus);
  return (
    <div
      className="relative"
      {...activity.rowProps}
      onContextMenu={(event) => {
        // Without this the browser's own context menu would open as well.
        event.preventDefault();
        // An open menu counts as activity, so this also mounts the controls if they were not there
        // yet, and they appear with the menu already open.
        activity.setMenuOpen(true);
      }}
    >
      <NavRow
        active={isSelected}
        onClick={() => onSelect({ chatId: chat.id, appId: chat.appId })}
        className={cn(
          "h-tall",
          isActive && !isSelected && "bg-hover",
          (isActive || isFavorite) && "pr-8",
          hasTwoControls && "pr-setting",
        )}
      >
        <span className="own-direction block truncate">{title}</span>
        <span
          className={cn(
            "block truncate text-micro font-normal text-3 tabular-nums group-hover:text-2",
            isSelected && "text-2",
          )}
        >
          <ChatAge chat={chat} />
        </span>
      </NavRow>
      {(wasActive || isFavorite) && (
        <ChatRowControls chat={chat} title={title} activity={activity} {...actions} />
      )}
    </div>
  );
});

interface ChatRowControlsProps extends Omit<ChatRowProps, "isSelected" | "onSelect"> {
  activity: RowActivity;
}

/**
 * The star button is left out for a hovered chat that is no favourite; there the first entry of
 * the menu does the same. While the row is inactive, the menu button is transparent but stays
 * mounted, so it keeps its place in the layout and in the tab order.
 */
function ChatRowControls({
  chat,
  title,
  activity: { isActive, hasKeyboardFocus, isMenuOpen, setMenuOpen },
  onRename,
  onDelete,
  announce,
}: ChatRowControlsProps) {
  const { t } = useTranslator("chat");
  const { isFavorite } = chat;
  // One call serves both the star and the menu entry, so a running change disables both of them.
  const { toggle, isToggling, isJustToggled } = useFavoriteToggle(chat, title, announce);
  const favoriteAction = t(isFavorite ? "removeFromFavorites" : "addToFavorites");
  return (
    <div className="absolute top-2_5 right-1 flex gap-1">
      {(isFavorite || isJustToggled || hasKeyboardFocus) && (
        <IconButton
          size="sm"
          label={favoriteAction}
          aria-label={t(isFavorite ? "removeChatFromFavorites" : "addChatToFavorites", { title })}
          aria-pressed={isFavorite}
          disabled={isToggling}
          onClick={toggle}
          className={cn(
            "transition-transform duration-slide ease-slide icon-12 aria-pressed:bg-transparent aria-pressed:text-2",
            // Without the menu button the star takes its place.
            isFavorite && !isActive && "translate-x-control",
          )}
        >
          <Star
            fill={isFavorite ? "currentColor" : "none"}
            className={cn(isJustToggled && "star-pop")}
          />
        </IconButton>
      )}
      <Menu
        align="end"
        open={isMenuOpen}
        onOpenChange={setMenuOpen}
        trigger={
          <IconButton
            size="sm"
            label={t("chatActions", { title })}
            className={cn(!isActive && "opacity-0")}
          >
            <EllipsisVertical />
          </IconButton>
        }
      >
        <MenuItem icon={<Star />} disabled={isToggling} onClick={toggle}>
          {favoriteAction}
        </MenuItem>
        <ChatMenuItems chat={chat} onRename={onRename} onDelete={onDelete} />
      </Menu>
    </div>
  );
}
