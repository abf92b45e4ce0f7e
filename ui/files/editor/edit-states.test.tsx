/*
 * Tests two hooks by publishing edit states straight into the Jotai store, with no editor open. In
 * each test a component that renders nothing runs the hook under the providers it needs, and hands
 * a service out through a variable of the test. The test then drives store and service, and
 * observes a cancelled event or a console warning.
 */
import { expect, test, vi } from "vitest";
import type { EntityDisposalRegistry } from "#bridge/shared/entity-disposal.ts";
import { EntityDisposalProvider, useEntityDisposal } from "#ui/base/services/entity-disposal.tsx";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { ChatStreamProvider, useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { ChatHost } from "#ui/shared/chat-stream/test-support/test-chat-host.ts";
import {
  publishEditStateAtom,
  savedState,
  useUnsavedEditsGuard,
  useUnseenEditsNotice,
} from "./edit-states.ts";

/**
 * `dispatchEvent` returns false once a listener has called `preventDefault`, which only counts on
 * a cancelable event. So false means that the guard holds the window.
 */
const mayClose = () => dispatchEvent(new Event("beforeunload", { cancelable: true }));

test("edits keep the window from closing until they are saved or their app is deleted", async () => {
  let registry: EntityDisposalRegistry | undefined;
  function Guard() {
    registry = useEntityDisposal();
    useUnsavedEditsGuard();
    return null;
  }
  const { store } = await renderInWindow(() => (
    <EntityDisposalProvider>
      <Guard />
    </EntityDisposalProvider>
  ));
  const type = () =>
    store.set(
      publishEditStateAtom,
      { appId: 1, filePath: "a.txt" },
      { ...savedState, isDirty: true },
    );
  type();
  // Polled, because the guard adds its listener in an effect, after the store has changed.
  await expect.poll(mayClose).toBe(false);
  registry?.disposeForApp(1);
  // The editor of the deleted app's file is still open for a moment.
  type();
  await expect.poll(mayClose).toBe(true);
});

test("a prompt tells of the edits in its app that no model can read yet", async () => {
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  let chatStreams: ReturnType<typeof useChatStreamManager> | undefined;
  function Notice() {
    chatStreams = useChatStreamManager();
    useUnseenEditsNotice();
    return null;
  }
  const { store } = await renderInWindow(() => (
    <RemoteMachineProvider connection={new ChatHost()}>
      <ChatStreamProvider>
        <Notice />
      </ChatStreamProvider>
    </RemoteMachineProvider>
  ));
  const edit = { ...savedState, isDirty: true };
  // Edits in two apps show that the notice names only files of the selected one.
  for (const [appId, filePath] of [[1, "costs.xlsx"] as const, [2, "other.xlsx"] as const])
    store.set(publishEditStateAtom, { appId, filePath }, edit);
  const ask = () => chatStreams?.submit({ chatId: 7, prompt: "What is the total?" });
  ask();
  // No app with edits is selected yet, so the first prompt passes without a warning.
  expect(warned).not.toHaveBeenCalled();
  store.set(selectedAppIdAtom, 1);
  ask();
  // Comparing the whole list of calls also proves that `other.xlsx` of app 2 goes unmentioned.
  expect(warned.mock.calls).toEqual([
    ["The model reads costs.xlsx as last saved, without your newest edits."],
  ]);
});
