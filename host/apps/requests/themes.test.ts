/*
 * Sends the theme requests through a test window, backed by the test database. One test takes a
 * user's theme from creation to deletion, the other sets and clears the theme of an app. The
 * handlers are registered once for both tests.
 */
import { expect, test } from "vitest";
import { templateContracts } from "#bridge/contracts/template.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { registerThemeHandlers } from "./themes.ts";

const projects = temporaryProjects();
registerThemeHandlers();
const window = new TestWindow();
const { getThemes, getCustomThemes, getAppTheme, setAppTheme } = templateContracts;
const { createCustomTheme, updateCustomTheme, deleteCustomTheme } = templateContracts;

test("a user's theme is kept, changed and deleted", async () => {
  const themes = () => window.request(getCustomThemes, undefined);
  const theme = await window.request(createCustomTheme, { name: "Ocean", prompt: "Be blue" });
  expect(await themes()).toEqual([theme]);
  const { id } = theme;
  // Only the prompt is sent. The name must stay `Ocean`, which shows that fields left out of a
  // change keep their value.
  const changed = await window.request(updateCustomTheme, { id, prompt: "Be green" });
  expect(changed).toMatchObject({ id, name: "Ocean", description: null, prompt: "Be green" });
  await window.request(deleteCustomTheme, { id });
  expect(await themes()).toEqual([]);
  // The id is no longer stored, so the update matches no row and must be refused.
  const late = window.request(updateCustomTheme, { id, prompt: "Be red" });
  await expect(late).rejects.toThrow("Theme not found");
});

test("an app keeps the theme that was chosen for it", async () => {
  const appId = projects.add("shop").id;
  expect(await window.request(getAppTheme, { appId })).toBeNull();
  // The first theme in the list has the id `default`, which the app must give back below.
  const [theme] = await window.request(getThemes, undefined);
  await window.request(setAppTheme, { appId, themeId: theme!.id });
  expect(await window.request(getAppTheme, { appId })).toBe("default");
  // Null takes the choice back, and the app is again as it was when added.
  await window.request(setAppTheme, { appId, themeId: null });
  expect(await window.request(getAppTheme, { appId })).toBeNull();
});
