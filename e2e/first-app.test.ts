import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startJourney } from "./journey.ts";

const journey = startJourney();

test("from an empty machine to an app in the sidebar", async () => {
  const { studio } = journey;
  const page = await studio.open("/templates");
  await page.getByRole("button", { name: "Create App" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("textbox").fill("Flower shop");
  await dialog.getByRole("button", { name: /^Create/ }).click();
  await dialog.waitFor({ state: "hidden" });

  await page.getByRole("button", { name: "View all apps" }).click();
  await page.getByTestId("app-list").getByText("Flower shop").waitFor();

  const folder = join(studio.home, "Morvint Studio/Projects/Apps/flower-shop");
  const git = (...args: string[]) =>
    execFileSync("git", ["-C", folder, ...args], { encoding: "utf8", env: studio.env }).trim();
  expect(git("log", "--format=%s")).toBe("Init Morvint Studio app");
  // The app is starting meanwhile, which edits pnpm's settings.
  expect(git("status", "--porcelain", "--", ":!pnpm-workspace.yaml")).toBe("");
});
