/*
 * Checks the studio's windows from outside: their first frame, what they tell each other, and what
 * survives a reload or a killed host. The tests share one studio and an app row that is inserted
 * straight into its database, and they run in order on what the earlier ones leave. Requests go
 * either through the bridge inside a page, as the page's own code would send them, or directly
 * through the studio.
 */
import { once } from "node:events";
import { join } from "node:path";
import Sqlite from "better-sqlite3";
import type { Page } from "@playwright/test";
import { afterAll, beforeAll, expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { Studio } from "./studio.ts";

let studio: Studio;
let appId: number | bigint;

beforeAll(async () => {
  studio = await Studio.start();
  const database = new Sqlite(join(studio.userData, "morvint.db"));
  const add = database.prepare("INSERT INTO apps (name, path) VALUES ('Shop', 'shop')");
  // better-sqlite3 types the row id as number or bigint, which is why it's converted before it
  // goes through the bridge.
  appId = add.run().lastInsertRowid;
  database.close();
});

// If the start failed, `studio` is unset, and the question mark keeps this hook from adding an
// error of its own.
afterAll(() => studio?.stop());

const call = (page: Page, channel: string, input?: unknown): Promise<unknown> =>
  page.evaluate(([name, value]) => globalThis.hostBridge?.ipc.invoke(name, value), [
    channel,
    input,
  ] as const);

test("the first window renders its frame, where the page without its scripts has it", async () => {
  const page = await studio.window();
  await page.getByRole("navigation").first().waitFor();
  expect(await page.title()).toBe("Morvint Studio");
  const [logo, content, plainLogo, plainContent] = await page.evaluate(() => {
    // The plain frame is hidden and has no size until displayed. It is shown, measured and hidden
    // again in one synchronous run, so both frames are measured in the same layout.
    const plain = document.querySelector<HTMLElement>("#root + div")!;
    plain.style.display = "flex";
    const places = [
      "header svg",
      "main",
      "#root + div svg",
      "#root + div > :last-child > :last-child",
    ];
    const boxes = places.map((place) => document.querySelector(place)?.getBoundingClientRect());
    plain.style.removeProperty("display");
    return boxes;
  });
  // Were both content elements missing, the comparison below would find undefined equal to
  // undefined. Demanding a width rules that out.
  expect(content).toMatchObject({ width: expect.any(Number) });
  expect([plainLogo, plainContent]).toEqual([logo, content]);
});

test("what one window changes, the other one is notified of", async () => {
  const first = await studio.window();
  await call(first, "window-infrastructure:open-entity-in-new-window", {
    kind: "app",
    id: Number(appId),
  });
  const second = await studio.window(1);
  await second.getByRole("navigation").first().waitFor();
  const heard: unknown[] = [];
  // The function must exist in the page before the listener that uses it is registered.
  await second.exposeFunction("hear", (message: unknown) => heard.push(message));
  await second.evaluate(() => {
    const { hear } = globalThis as unknown as { hear(message: unknown): void };
    globalThis.hostBridge?.ipc.on("window:query-invalidations", hear);
  });
  await call(first, "create-chat-in-default-project");
  await expect
    .poll(() => heard)
    .toMatchObject([{ invalidations: [{ scopes: [{ family: "chats" }] }] }]);

  // How all windows look is one choice.
  await first.keyboard.press("Control+Equal");
  await first.evaluate(() => localStorage.setItem("theme", "dark"));
  await second.locator("html.dark[style*='zoom: 1.1']").waitFor();
});

test("a request without a handler says so", async () => {
  await expect(call(await studio.window(), "chat:stream", {})).rejects.toThrow("No handler");
});

test("what was typed and attached outlives a reload and a killed host", async () => {
  const page = await studio.window();
  // After a kill a notice covers it.
  const composer = async () => (await studio.window()).locator("[contenteditable]");
  // The window is asked for at each reading, because the page object from before the kill is of no
  // use after the relaunch.
  const text = async () => (await composer()).textContent();
  const attached = async () => (await studio.window()).getByText("plan.txt").count();
  await (await composer()).fill("A shop for");
  const file = { name: "plan.txt", mimeType: "text/plain", buffer: Buffer.from("seeds") };
  await page.getByTestId("chat-context-file-input").setInputFiles(file);
  await expect.poll(attached).toBe(1);
  // Until the new page has loaded, the old one still shows all that.
  await Promise.all([page.waitForEvent("load"), page.keyboard.press("F5")]);
  await expect.poll(text).toBe("A shop for");
  await expect.poll(attached).toBe(1);
  // Moves the cursor behind the restored text, so that the typing extends it.
  await (await composer()).press("End");
  await page.keyboard.type(" seeds");
  const kept = () => studio.request(chatContracts.getDrafts, undefined);
  // The kill may come only once the host has the whole draft, or the last keystrokes could be lost
  // with it.
  await expect.poll(kept).toMatchObject([{ text: "A shop for seeds" }]);
  await studio.quit("SIGKILL");
  await studio.launch();
  await expect.poll(text).toBe("A shop for seeds");
  await expect.poll(attached).toBe(1);
});

test("settings and windows outlive a killed host", async () => {
  const page = await studio.window();
  await call(page, "set-user-settings", { zoomLevel: "110" });
  const { host } = studio;
  // Listening starts before the kill, so the exit can't slip by unnoticed, and the relaunch waits
  // until the old process is gone.
  const exited = once(host, "exit");
  host.kill("SIGKILL");
  await exited;
  await studio.launch();
  const settings = await call(await studio.window(), "get-user-settings");
  expect(settings).toMatchObject({ zoomLevel: "110" });
});
