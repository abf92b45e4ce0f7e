/*
 * Starts a test shell with one small page, passes copyPicture a CDP session for that page, and
 * then reads the clipboard from inside the page, where the first item must offer PNG and nothing
 * else.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { TestShell } from "#host/desktop/test-shell.ts";
import type { BrowserCommands } from "#host/desktop/types.ts";
import { copyPicture } from "./page-picture.ts";

let desktop: TestShell;
beforeAll(async () => {
  desktop = await TestShell.start("<title>Test</title><h1>Look at this</h1>");
  await desktop.openWindow();
}, 60_000);
afterAll(() => desktop.stop());

test("a picture of the page lands on the clipboard", async () => {
  const kind = await desktop.withPage(async (page) => {
    const session = await page.context().newCDPSession(page);
    expect(await copyPicture(session as unknown as BrowserCommands)).toBe(true);
    return await page.evaluate("navigator.clipboard.read().then(([item]) => item.types)");
  });
  expect(kind).toEqual(["image/png"]);
});
