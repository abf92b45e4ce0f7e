import type { ChatListItem } from "#bridge/contracts/chat.ts";

type Tab = Pick<ChatListItem, "id" | "appId">;

interface TabCells {
  order: readonly number[];
  openIds: ReadonlySet<number>;
  closedIds: ReadonlySet<number>;
}

/** The chats with a tab: in the user's order, then those that have no place in it yet. */
export function visibleTabOrder<T extends Tab>(
  chats: readonly T[],
  { order, openIds, closedIds }: TabCells,
): T[] {
  const open = new Map(
    chats.filter(({ id }) => openIds.has(id) && !closedIds.has(id)).map((chat) => [chat.id, chat]),
  );
  const ids = new Set([...order, ...open.keys()]);
  return [...ids].flatMap((id) => open.get(id) ?? []);
}

/** Puts the tabs of each app together, where its first one stood. */
export function groupTabOrderByApp<T extends Tab>(tabs: readonly T[]): T[] {
  return [...Map.groupBy(tabs, ({ appId }) => appId).values()].flat();
}

/** The tabs as the window shows them. */
export function tabOrder<T extends Tab>(
  chats: readonly T[],
  cells: TabCells & { isGrouped: boolean },
): T[] {
  const tabs = visibleTabOrder(chats, cells);
  return cells.isGrouped ? groupTabOrderByApp(tabs) : tabs;
}

// In pixels, as the tabs are rendered.
const narrowestTab = 160;
const gap = 4;
const overflowButton = 36;
const tabsBeforeMeasuring = 3;

/** How many of the tabs fit, beside the button for the others if there are any; 0 if unknown. */
export function tabCapacity(width: number, count: number): number {
  if (width <= 0 || count <= 0) return 0;
  const fittingIn = (room: number) => Math.max(1, Math.floor((room + gap) / (narrowestTab + gap)));
  if (count <= fittingIn(width)) return count;
  return Math.min(count, fittingIn(width - overflowButton));
}

export const visibleTabCount = (width: number, count: number): number =>
  tabCapacity(width, count) || Math.min(count, tabsBeforeMeasuring);

export const moveTabToFront = (order: readonly number[], chatId: number): number[] => [
  chatId,
  ...order.filter((other) => other !== chatId),
];

/** Drops one visible tab on another, whose place it takes; hidden tabs stay where they are. */
export function reorderVisibleTabs(
  order: readonly number[],
  visibleCount: number,
  draggedId: number,
  targetId: number,
): number[] {
  const visible = order.slice(0, visibleCount);
  const [from, to] = [visible.indexOf(draggedId), visible.indexOf(targetId)];
  if (from === -1 || to === -1) return [...order];
  visible.splice(from, 1);
  visible.splice(to, 0, draggedId);
  return [...visible, ...order.slice(visibleCount)];
}

/** Gives a chat the place back that it had in an earlier order, by the tabs that were beside it. */
export function restoreTabOrder(
  current: readonly number[],
  earlier: readonly number[],
  chatId: number,
): number[] {
  const others = current.filter((other) => other !== chatId);
  const place = earlier.indexOf(chatId);
  if (place === -1) return others;
  const isThere = (other: number) => others.includes(other);
  const next = earlier.slice(place + 1).find(isThere);
  const previous = earlier.slice(0, place).findLast(isThere);
  let index = 0;
  if (next !== undefined) index = others.indexOf(next);
  else if (previous !== undefined) index = others.indexOf(previous) + 1;
  return others.toSpliced(index, 0, chatId);
}

/** The tab that a user looks at after closing this one. */
export function neighbourOf<T extends Tab>(tabs: readonly T[], chatId: number): T | undefined {
  const place = tabs.findIndex(({ id }) => id === chatId);
  return place === -1 ? undefined : (tabs[place + 1] ?? tabs[place - 1]);
}

const longestTitle = 140;

export const truncateTabTitle = (title: string): string =>
  title.length > longestTitle ? `${title.slice(0, longestTitle - 3)}...` : title;
