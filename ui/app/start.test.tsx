/*
 * Covers how a window starts: first the repeated request for its bootstrap data, then the whole
 * app mounted on a host that answers with such data. Both tests share one `session`. The first
 * hands in its own clock and scheduler, so no real time passes. The second uses the app's own
 * router and query client, and at the end sends an event from the host to see which calls it
 * causes.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { createMemoryHistory } from "@tanstack/react-router";
import { createStore, Provider } from "jotai";
import { expect, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import { recordingContracts } from "#bridge/contracts/recording.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import {
  type WindowBootstrap,
  windowInfrastructureContracts,
  windowInfrastructureEvents,
} from "#bridge/contracts/window-infrastructure.ts";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import { primaryWindowSessionId } from "#bridge/shared/window-sessions.ts";
import { HostMachinesProvider } from "./host-machines-provider.tsx";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { appRouter } from "./routes/router.tsx";
import { EntityDisposalProvider } from "#ui/base/services/entity-disposal.tsx";
import { openChatTabsAtom } from "#ui/base/state/chat-tabs.ts";
import { AppRoot } from "./app-root.tsx";
import { bootstrapWindow } from "./bootstrap.ts";
import { queryClient } from "#ui/base/query-client.ts";

/**
 * Chat 7 and app 2 come back in the second test as the address `/chat?id=7&appId=2` and as the one
 * open tab.
 */
const session: WindowBootstrap = {
  windowSessionId: primaryWindowSessionId,
  currentQueryInvalidationEpoch: 0,
  missedInvalidations: [],
  recoveryScopes: [],
  initialEntity: { kind: "chat", id: 7 },
  initialChatAppId: 2,
  mayMigrateLegacyChatTabSession: true,
  restorableWindowSessionIds: [primaryWindowSessionId],
};

test("a host that does not answer is asked less and less often", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const delays: number[] = [];
  // Fails until eight delays are recorded. The first attempt has no delay before it, so the ninth
  // request is the first to succeed.
  const request = () =>
    delays.length < 8 ? Promise.reject(new Error("busy")) : Promise.resolve(session);
  const answer = await new Promise((resolve) => {
    bootstrapWindow(request, resolve, {
      now: () => 0,
      // Notes the delay and makes the next attempt at once, so the test gets through all the waits
      // without waiting.
      schedule: (attempt, delayMs) => {
        delays.push(delayMs);
        attempt();
      },
      cancel: () => {},
    });
  });
  expect(answer).toBe(session);
  // The delay doubles from 100 to 3200. The next doubling would be 6400, but 5000 is the ceiling
  // and stays so.
  expect(delays).toEqual([100, 200, 400, 800, 1600, 3200, 5000, 5000]);
});

test("a window opened for a chat shows it in a tab, also when its stored tabs are broken", async () => {
  const host = new TestHost();
  host.answer(windowInfrastructureContracts.bootstrap, () => session);
  host.answer(settingsContracts.getUserSettings, () => defaultUserSettings("u1"));
  // A lone brace is no valid JSON. It has to be stored before the render, as the tabs are read
  // when the window starts.
  localStorage.setItem(`chat-tab-session-v2:${primaryWindowSessionId}`, "{");
  // The router is shared by the whole module, so it gets a memory history, which starts at `/` and
  // leaves the browser's own address alone.
  appRouter.update({ ...appRouter.options, history: createMemoryHistory() });
  const store = createStore();
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <Provider store={store}>
        <EntityDisposalProvider>
          <HostMachinesProvider>
            <AppRoot />
          </HostMachinesProvider>
        </EntityDisposalProvider>
      </Provider>
    </QueryClientProvider>,
  );
  await expect.element(screen.getByRole("region", { name: "Chat" })).toBeVisible();
  expect(appRouter.state.location.href).toBe("/chat?id=7&appId=2");
  expect(store.get(openChatTabsAtom)).toEqual([7]);

  // The recorded test of a deleted app is given up.
  const deletion = { epoch: 1, entity: { kind: "app", id: 3 } } as const;
  host.send(windowInfrastructureEvents.entityDisposed, deletion);
  // The deleted app is 3, not the window's app 2, so the calls must follow the id in the event.
  expect(host.take(recordingContracts.discardRecordedTestDraft)).toEqual([{ appId: 3 }]);
  expect(host.take(recordingContracts.stopRecording)).toEqual([{ appId: 3 }]);
});
