import type { QueryClient } from "@tanstack/react-query";
import type { EntityRef, InterestKind } from "#bridge/shared/window-sessions.ts";
import type { IpcClient } from "#bridge/window/ipc-client.ts";
import { chatQuery } from "#ui/base/data/chat-cache.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";

/** What the page at that address shows of the selection. */
function visibleEntitiesForPath(
  path: string,
  appId: number | null,
  chatId: number | null,
): EntityRef[] {
  const app: EntityRef[] = appId === null ? [] : [{ kind: "app", id: appId }];
  const chat: EntityRef[] = chatId === null ? [] : [{ kind: "chat", id: chatId }];
  if (path === "/app-details") return app;
  return path === "/chat" ? [...app, ...chat] : [];
}

/** The pushes of high volume that the host sends only while something is selected. */
const followed = [
  {
    cell: selectedAppIdAtom,
    interestIn: (appId: number): InterestKind => ({ kind: "app-output", appId }),
    opening: () => undefined,
  },
  {
    cell: selectedChatIdAtom,
    interestIn: (chatId: number): InterestKind => ({ kind: "chat-chunk", chatId }),
    // The host begins with the whole chat once more, and the user should see it before that.
    opening: (queryClient: QueryClient, chatId: number) =>
      queryClient.ensureQueryData(chatQuery(chatId)).catch(() => undefined),
  },
];

interface SelectionReports {
  ipcClient: IpcClient;
  store: WindowStateStore;
  queryClient: QueryClient;
  getPath: () => string;
  /** Is notified of every navigation that has ended. */
  onNavigated?: (listener: () => void) => () => void;
}

/** Tells the host what this window shows and wants to be notified of, until the returned function. */
export function reportSelection({
  ipcClient: { windowInfrastructure: host },
  store,
  queryClient,
  getPath,
  onNavigated,
}: SelectionReports): () => void {
  let published = "";
  const publish = () => {
    const [appId, chatId] = [store.get(selectedAppIdAtom), store.get(selectedChatIdAtom)];
    const entities = visibleEntitiesForPath(getPath(), appId, chatId);
    // A selection is followed by a navigation, which mostly changes nothing here.
    if (published === JSON.stringify(entities)) return;
    published = JSON.stringify(entities);
    host.setVisibleEntities(entities).catch((error: unknown) => {
      published = "";
      logFailure("publish visible window entities")(error);
    });
  };

  const subscriptions = followed.map(({ cell, interestIn, opening }) => {
    let current = store.get(cell);
    const attach = () => {
      const wanted = current;
      if (wanted === null) return;
      const interest = interestIn(wanted);
      const send = () => {
        if (current !== wanted) return;
        host.attachInterest(interest).catch(logFailure(`attach ${interest.kind} interest`));
      };
      const opened = opening(queryClient, wanted);
      if (opened) void opened.then(send);
      else send();
    };
    const detach = () => {
      if (current === null) return;
      const interest = interestIn(current);
      host.detachInterest(interest).catch(logFailure(`detach ${interest.kind} interest`));
    };
    attach();
    const unsubscribe = store.sub(cell, () => {
      detach();
      current = store.get(cell);
      attach();
      publish();
    });
    return () => {
      unsubscribe();
      detach();
      current = null;
    };
  });
  publish();
  const stopNavigation = onNavigated?.(publish);

  return () => {
    stopNavigation?.();
    for (const end of subscriptions) end();
  };
}

export const logFailure = (attempt: string) => (error: unknown) =>
  console.error(`Failed to ${attempt}`, error);
