import { beforeEach, expect, test, vi } from "vitest";
import { renderHook } from "vitest-browser-react";
import { miscEvents } from "#bridge/contracts/misc.ts";
import { TestHost } from "../test-support/test-host.ts";
import { renderInWindow } from "../test-support/test-window.tsx";
import { DeepLinkProvider, useDeepLink } from "./deep-links.tsx";
import { subscribeShellEvents } from "./shell-events.ts";
import { useKeyedStoreSelector } from "../hooks/store-hooks.ts";
import { ThemeProvider, useTheme } from "./theme.tsx";

const host = new TestHost();

beforeEach(() => localStorage.clear());

test("a link that came before the views opens its page and waits to be handled", async () => {
  subscribeShellEvents();
  subscribeShellEvents();
  host.send(miscEvents.deepLinkReceived, { type: "add-mcp-server", payload: { name: "files" } });
  const { screen, router } = await renderInWindow(() => (
    <DeepLinkProvider>
      <LastLink />
    </DeepLinkProvider>
  ));
  await expect.element(screen.getByRole("button", { name: "add-mcp-server" })).toBeVisible();
  await vi.waitFor(() => expect(router.state.location.pathname).toBe("/plugins"));
  await screen.getByRole("button").click();
  await expect.element(screen.getByRole("button", { name: "none" })).toBeVisible();
});

function LastLink() {
  const { lastDeepLink, clearLastDeepLink } = useDeepLink();
  return <button onClick={clearLastDeepLink}>{lastDeepLink?.type ?? "none"}</button>;
}

test("a chosen theme holds against the system's and for the next window", async () => {
  const { result, act } = await renderHook(useTheme, { wrapper: ThemeProvider });
  const classes = document.documentElement.classList;
  for (const theme of ["dark", "light"] as const) {
    await act(() => result.current.setTheme(theme));
    expect([...classes]).toEqual([theme]);
    expect(result.current.isDarkMode).toBe(theme === "dark");
    expect(localStorage.getItem("theme")).toBe(theme);
  }
});

test("a view follows one key of a store, and only what it selected there", async () => {
  const states = new Map([["a", { title: "A", size: 1 }]]);
  const listeners = new Map<string, () => void>();
  const store = {
    getSnapshot: (key: string) => states.get(key),
    subscribeKey(key: string, listener: () => void) {
      listeners.set(key, listener);
      return () => void listeners.delete(key);
    },
  };
  let renders = 0;
  const { result, act, unmount } = await renderHook(() => {
    renders++;
    return useKeyedStoreSelector(
      store,
      "a",
      (state) => [state?.title],
      ([title], [other]) => title === other,
    );
  });
  const change = (state: { title: string; size: number }) =>
    act(() => {
      states.set("a", state);
      listeners.get("a")?.();
    });
  const before = renders;
  await change({ title: "A", size: 2 });
  expect(renders).toBe(before);
  await change({ title: "B", size: 2 });
  expect(result.current).toEqual(["B"]);
  await unmount();
  expect(listeners.size).toBe(0);
});
