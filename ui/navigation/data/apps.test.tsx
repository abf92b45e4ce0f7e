/*
 * Checks the app hooks against a test library: toggling a favourite, both accepted and refused,
 * and asking for no app at all. Each test scripts the host's answers where needed and reads the
 * hook's latest result through last.current.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { TestLibrary } from "../test-support/test-library.ts";
import { renderHookInWindow } from "#ui/base/test-support/with-toasts.tsx";
import { useApp, useApps } from "#ui/base/data/use-apps.ts";
import { useToggleAppFavorite } from "./use-toggle-app-favorite.ts";

const host = new TestLibrary();

beforeEach(() => {
  vi.spyOn(console, "error").mockReturnValue();
  host.reset();
  host.addApp({ id: 1, name: "Tides" });
  host.addApp({ id: 2, name: "Night Bus" });
});

test("a favourite shows in the list as the host answers it", async () => {
  const { last, screen } = await renderHookInWindow(() => ({
    apps: useApps().apps,
    ...useToggleAppFavorite(),
  }));
  // The toggle patches a list that is already cached, so the list has to be there first.
  await vi.waitFor(() => expect(last.current.apps).toHaveLength(2));
  host.answer(appContracts.addToFavorite, () => ({ isFavorite: true }));
  last.current.toggleFavorite(2);
  await expect.element(screen.getByText("App favorite status updated")).toBeVisible();
  // A function, so that each check reads the latest render.
  const stars = () => last.current.apps.map(({ isFavorite }) => isFavorite);
  expect(stars()).toEqual([false, true]);

  // An empty message makes the hook fall back on its own text, expected below.
  host.answer(appContracts.addToFavorite, () => Promise.reject(new Error("")));
  last.current.toggleFavorite(2);
  await expect.element(screen.getByText("Failed to update favorite status")).toBeVisible();
  // The star from the first toggle stays, as a failure writes nothing to the cache.
  expect(stars()).toEqual([false, true]);
});

test("without an app nothing is asked", async () => {
  const { last } = await renderHookInWindow(() => useApp(null));
  expect(last.current).toMatchObject({ app: undefined, loading: false, error: null });
  expect(host.take(appContracts.getApp)).toEqual([]);
});
