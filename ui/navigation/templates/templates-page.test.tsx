/*
 * Drives the templates page in a browser against a test host that answers its requests. The first
 * test follows the rules for selecting a card, the second the way from a typed name to the chat of
 * the new app. Both share one host, which is reset before each test and then given the built-in
 * templates plus one community template. Later answers replace earlier ones, which is how a
 * failing creation turns into a working one.
 */
import "#ui/styles/base.css";
import { beforeEach, expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { templateContracts } from "#bridge/contracts/template.ts";
import { builtInTemplates } from "#bridge/shared/built-in-templates.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { TestProjects } from "../dialogs/test-support/test-projects.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { TemplatesPage } from "./templates-page.tsx";

const host = new TestProjects();
/**
 * Not official and without `requiresNeon`, so consent is the one thing that stands in its way.
 */
const community = {
  id: "club/astro",
  title: "Astro",
  description: "",
  imageUrl: "",
  isOfficial: false,
};

beforeEach(() => {
  host.reset();
  host.answer(templateContracts.getTemplates, () => [...builtInTemplates, community]);
});

test("community code needs the user's consent once, a database template its account", async () => {
  const { screen } = await renderWithToasts(TemplatesPage);
  const card = (name: string) => screen.getByRole("article").filter({ hasText: name });
  // The title button of a card carries `aria-pressed`, so this finds the selected card by its
  // title.
  const selected = () => screen.getByRole("button", { pressed: true });
  await expect.element(selected()).toHaveTextContent("React.js Template");

  // Cancelling must leave the consent ungiven, which the second click on this card relies on to
  // see the notice again.
  await card("Astro").click();
  await screen.getByRole("button", { name: "Cancel" }).click();
  await card("Mini Store").click();
  await expect.element(screen.getByText(/connect your Neon account/)).toBeVisible();
  // Neither the cancelled notice nor the refused database template may have written a setting.
  expect(host.take(settingsContracts.setUserSettings)).toEqual([]);

  await card("Astro").click();
  await screen.getByRole("button", { name: "Accept" }).click();
  await expect.element(selected()).toHaveTextContent("Astro");
  // Moves the selection away first; otherwise the last check on Astro would hold without its
  // second click doing anything. That click must select at once, with no Accept in between.
  await card("Next.js Template").click();
  await expect.element(selected()).toHaveTextContent("Next.js Template");
  await card("Astro").click();
  await expect.element(selected()).toHaveTextContent("Astro");
  // The other cards have the button too, but invisible elements are left out of queries by role.
  expect(screen.getByRole("button", { name: "Create App" }).elements()).toHaveLength(1);
});

test("an app is created under a free name, and its first chat opens", async () => {
  host.addApp({ name: "Tides" });
  const { screen, store, address } = await renderWithToasts(TemplatesPage);
  await screen.getByRole("button", { name: "Create App" }).click();
  const name = screen.getByLabelText("App name");
  // `exact` makes the match case-sensitive, which tells this button from "Create App" on the card.
  const create = screen.getByRole("button", { name: "Create app", exact: true });
  await expect.element(create).toBeDisabled();
  await name.fill("Tides");
  await expect.element(screen.getByText("An app with this name already exists.")).toBeVisible();
  await expect.element(create).toBeDisabled();
  // The outer spaces are deliberate: the name shown for the folder drops them, while the field
  // must still hold them after the failure.
  await name.fill(" Tide Times ");
  await expect.element(screen.getByText(/will be named tide-times/)).toBeVisible();

  // Somebody else was faster.
  host.answer(appContracts.createApp, () => {
    throw new Error("The disk is full");
  });
  await create.click();
  await expect.element(screen.getByText(/The disk is full/)).toBeVisible();
  // The dialog stays open with the input untouched, so the user can try again.
  await expect.element(name).toHaveValue(" Tide Times ");

  host.answer(appContracts.createApp, ({ name: given }) => {
    const app = { ...host.addApp({ name: given }), resolvedPath: "/projects/tide-times" };
    // The fixed chat id is what the address is compared with below.
    return { app, chatId: host.addChat({ id: 7, appId: app.id }).id };
  });
  // Enter counts right after the last letter, before the name was checked.
  await name.fill("Tide Times");
  await userEvent.keyboard("{Enter}");
  const appId = () => host.apps.find((app) => app.name === "Tide Times")?.id;
  await expect.poll(address).toBe(`/chat?id=7&appId=${appId()}`);
  expect(store.get(selectedAppIdAtom)).toBe(appId());
  await expect.element(name).not.toBeInTheDocument();
});
