import type { Page } from "@playwright/test";
import { expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { startJourney } from "./journey.ts";

const journey = startJourney();

const tabs = (page: Page) => page.locator("[draggable] [aria-current]").allTextContents();

/** No mouse reaches from page to page, so the events of a drag are sent by hand. */
async function dragTab(from: Page, title: string, to: Page): Promise<void> {
  const carried = await from.locator("[draggable]", { hasText: title }).evaluate((tab) => {
    const dataTransfer = new DataTransfer();
    const options = { dataTransfer, bubbles: true, cancelable: true };
    tab.dispatchEvent(new DragEvent("dragstart", options));
    tab.dispatchEvent(new DragEvent("dragend", options));
    return dataTransfer.types.map((type) => [type, dataTransfer.getData(type)] as const);
  });
  await to
    .locator("[draggable]")
    .first()
    .evaluate((tab, data) => {
      const dataTransfer = new DataTransfer();
      for (const [type, value] of data) dataTransfer.setData(type, value);
      const options = { dataTransfer, bubbles: true, cancelable: true };
      const isAccepted = !tab.dispatchEvent(new DragEvent("dragover", options));
      if (isAccepted) tab.dispatchEvent(new DragEvent("drop", options));
    }, carried);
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
  await expect.poll(() => tabs(source)).toEqual([]);
  await destination.reload();
  await destination.locator("[draggable]", { hasText: "Tides" }).waitFor();
  expect(await tabs(destination)).toEqual([
    expect.stringMatching(/^Tides/),
    expect.stringMatching(/^Bookings/),
  ]);
});
