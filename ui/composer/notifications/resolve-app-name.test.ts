/*
 * Checks the order in which a name is looked up: the query cache, then the host, then the fixed
 * fallback.
 */
import { QueryClient } from "@tanstack/react-query";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { resolveAppName } from "./resolve-app-name.ts";

test("an app goes by the name that the window knows, else by the host's, else by ours", async () => {
  const host = new TestHost();
  host.answer(appContracts.getApp, () => Promise.reject(new Error("App not found")));
  const queries = new QueryClient();
  queries.setQueryData(queryKeys.apps.detail({ appId: 1 }), { name: "Shop" });
  // An empty name counts as unknown, so app 2 goes on to the host, which rejects.
  queries.setQueryData(queryKeys.apps.detail({ appId: 2 }), { name: "" });
  expect(await resolveAppName(1, queries)).toBe("Shop");
  expect(await resolveAppName(2, queries)).toBe("Morvint Studio");
  // App 1 is missing here because the cache answered for it.
  expect(host.take(appContracts.getApp)).toEqual([2]);
});
