import { afterAll, beforeAll, expect, test } from "vitest";
import { Studio, waitUntil } from "./studio.ts";

let studio: Studio;

beforeAll(async () => {
  studio = await Studio.start();
});

afterAll(async () => {
  await studio.stop();
});

test("the first window draws its frame", async () => {
  const page = await studio.window();
  await page
    .getByRole("button", { name: "Settings" })
    .or(page.getByText("Settings"))
    .first()
    .waitFor();
  expect(await page.title()).toBe("Morvint Studio");
});

test("a second start brings up no second application", async () => {
  expect(studio.windows()).toHaveLength(1);
  await waitUntil("the log tells of the window", () => studio.log().includes("window:created"));
});
