/*
 * Moves a chat's tab from one window to another and checks that it stays there after a reload.
 * Each chat gets a window of its own, and `dragTab` then plays both halves of the drag with events
 * sent inside the two pages. What the source page puts on the drag is carried through the test to
 * the destination.
 */
import type { Page } from "@playwright/test";
import { expect, test, vi } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { startJourney } from "./journey.ts";

const journey = startJourney();

const tabs = (page: Page) => page.locator("[draggable] [aria-current]").allTextContents();

/**
 * No mouse reaches from page to page, so the events of a drag are sent by hand; again where a window
 * has only just shown its tabs, and does not give or take any yet.
 */
async function dragTab(from: Page, title: string, to: Page): Promise<void> {
  // Runs inside the page. A cancelled `dragstart` makes it return false, so the caller tries
  // again. A `DataTransfer` cannot leave its page, so its entries are returned as pairs of type
  // and text.
  const pickUp = (tab: Element) => {
    const dataTransfer = new DataTransfer();
    const options = { dataTransfer, bubbles: true, cancelable: true };
    const isGiven = tab.dispatchEvent(new DragEvent("dragstart", options));
    tab.dispatchEvent(new DragEvent("dragend", options));
    return isGiven && dataTransfer.types.map((type) => [type, dataTransfer.getData(type)] as const);
  };
  const tab = from.locator("[draggable]", { hasText: title });
  const carried = await vi.waitUntil(() => tab.evaluate(pickUp));
  const drop = (target: Element, data: typeof carried) => {
    const dataTransfer = new DataTransfer();
    for (const [type, value] of data) dataTransfer.setData(type, value);
    const options = { dataTransfer, bubbles: true, cancelable: true };
    // A page accepts a drop by cancelling `dragover`, and `dispatchEvent` then returns false;
    // hence the negation.
    const isAccepted = !target.dispatchEvent(new DragEvent("dragover", options));
    if (isAccepted) target.dispatchEvent(new DragEvent("drop", options));
    return isAccepted;
  };
  // The drop goes to the first tab, which is why Tides is expected before Bookings at the end.
  await vi.waitUntil(() => to.locator("[draggable]").first().evaluate(drop, carried));
}

test("a chat's tab moves to another window, where it stays", async () => {
  const { studio } = journey;
  await studio.request(settingsContracts.setUserSettings, { enableMultiWindow: true });

  /** A window of its own for a new chat. */
  const openChat = async (title: string): Promise<Page> => {
    const { chatId: id } = await studio.request(
      chatContracts.createChatInDefaultProject,
      undefined,
    );
    await studio.request(chatContracts.updateChat, { chatId: id, title });
    // Counted before the new window opens, so the count is also the new window's index: with one
    // window open, it is number 1.
    const count = studio.windows().length;
    await studio.request(windowInfrastructureContracts.openEntityInNewWindow, { kind: "chat", id });
    const page = await studio.window(count);
    await page.locator("[draggable]", { hasText: title }).waitFor();
    return page;
  };
  const source = await openChat("Tides");
  const destination = await openChat("Bookings");

  await dragTab(source, "Tides", destination);
  await destination.locator("[draggable]", { hasText: "Tides" }).waitFor();
  // The source must be left without the tab, which tells a move from a copy.
  await expect.poll(() => tabs(source)).toEqual([]);
  await destination.reload();
  await destination.locator("[draggable]", { hasText: "Tides" }).waitFor();
  await expect
    .poll(() => tabs(destination))
    .toEqual([expect.stringMatching(/^Tides/), expect.stringMatching(/^Bookings/)]);
});
