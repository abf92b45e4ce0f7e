/*
 * Loads the real routes at given addresses and checks where they lead or that they are refused.
 */
import { createMemoryHistory, createRouter } from "@tanstack/react-router";
import { expect, test } from "vitest";
import { appRouter } from "./router.tsx";

test.for([
  ["/", "/"],
  ["/?appId=5", "/app-details?appId=5"],
  ["/plugins", "/settings"],
  ["/plugins/4", "/plugins/4"],
])("%s leads to %s", async ([from = "", to]) => {
  const history = createMemoryHistory({ initialEntries: [from] });
  // Takes over the app's routes with a history in memory, so that the browser's own address stays
  // out of it.
  const router = createRouter({ ...appRouter.options, history });
  await router.load();
  expect(router.state.location.href).toBe(to);
  // A redirect must replace the entry, not add a second one.
  expect(history.length).toBe(1);
});

// Zero is not a positive number, and "other" is not among the providers allowed.
test.for(["/planner?appId=0", "/app-details?provider=other"])("%s is refused", async (from) => {
  const history = createMemoryHistory({ initialEntries: [from] });
  const router = createRouter({ ...appRouter.options, history });
  await router.load();
  expect(router.state.matches.at(-1)?.status).toBe("error");
});
