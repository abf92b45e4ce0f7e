/*
 * Two tables of single statements, one that the check must accept and one that it must refuse. The
 * code is only parsed here and never run.
 */
import { expect, test } from "vitest";
import { isRecordedAssertionStatement } from "./statement-check.ts";

// A semicolon or `//` inside a string or pattern is no second statement or comment, and spaces
// around the code don't matter. Negative numbers, arrays and locators within options are fine,
// too.
test.each([
  'await expect(page).toHaveURL("/a;b//c");',
  String.raw`await expect(page).toHaveURL(/\/done[/]$/i);`,
  ' await expect(page.getByRole("button", { name: "Go", exact: true })).not.toBeVisible(); ',
  'await expect(page.locator("li").filter({ has: page.getByText("a") }).nth(-1)).toHaveCount(1);',
  'await expect(page.locator("iframe").contentFrame().getByText("Paid")).toBeVisible();',
  'await expect(page.getByLabel("Size")).toHaveValues(["S", /M/]);',
])("accepts %s", async (code) => {
  expect(await isRecordedAssertionStatement(code)).toBe(true);
});

// The cases break one rule or another: a single statement on one line, a listed matcher directly
// on `expect` or its `not`, and literal arguments. A computed key or a getter is refused because
// it would run code while the options are built.
test.each([
  'await expect(page).toHaveURL("/"); process.exit();',
  'await expect(page).toHaveURL("/"); // done;',
  'await expect(page)\n.toHaveURL("/");',
  'await expect(page).toHaveURL("/")',
  'await expect.soft(page).toHaveURL("/");',
  'await expect(page).resolves.toHaveURL("/");',
  "await expect(page).toHaveScreenshot();",
  'await expect(page)["toHaveURL"]("/");',
  'await expect(page).toHaveURL("/").then(process.exit);',
  'await expect(page).toHaveURL("/"), process.exit();',
  "await expect(page).toHaveURL(`${process.exit()}`);",
  "await expect(page).toHaveURL(url);",
  'await expect(page).toHaveURL(...["/"]);',
  'await expect(page).toHaveURL("/" as string);',
  "await expect(page).toHaveURL(/(/);",
  'await expect(page.evaluate("1")).toBeVisible();',
  'await expect(page.getByText("a", { [process.exit()]: 1 })).toBeVisible();',
  'await expect(page.getByText("a", { get exact() { process.exit() } })).toBeVisible();',
])("refuses %s", async (code) => {
  expect(await isRecordedAssertionStatement(code)).toBe(false);
});
