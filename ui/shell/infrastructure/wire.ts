import type { QueryClient } from "@tanstack/react-query";
import type { EntityDisposalRegistry } from "#bridge/shared/entity-disposal.ts";
import type { EntityDisposedMessage } from "#bridge/shared/window-sessions.ts";
import type { IpcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { chatTodosAtom } from "#ui/base/state/chats.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { homeSelectedAppAtom } from "#ui/base/state/composer.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { type ChatPreviews, showChatChunk } from "./chat-chunks.ts";
import { subscribeQueryInvalidations } from "#ui/base/data/query-invalidations.ts";
import { logFailure, reportSelection } from "./selection-reports.ts";

export interface WindowInfrastructureServices {
  ipcClient: IpcClient;
  store: WindowStateStore;
  queryClient: QueryClient;
  entityDisposal: EntityDisposalRegistry;
  chatStreams?: ChatPreviews;
  /** The path of the current page. */
  getPath?: () => string;
  /** Is notified of every navigation that has ended. */
  onNavigated?: (listener: () => void) => () => void;
}

/** Connects a page that knows its session with the host; the returned function undoes it. */
export function wireWindowInfrastructure(services: WindowInfrastructureServices): () => void {
  const { ipcClient, store, queryClient, getPath = () => "/" } = services;
  const { events } = ipcClient;

  const onFocus = () => {
    void ipcClient.windowInfrastructure.setFocused().catch(logFailure("publish window focus"));
    void readShownFilesAgain(queryClient);
  };
  addEventListener("focus", onFocus);

  const ends = [
    () => removeEventListener("focus", onFocus),
    subscribeQueryInvalidations(ipcClient, queryClient),
    ipcClient.chatStream.subscribeUnclaimedChunks((chunk) => showChatChunk(chunk, services)),
    events.windowInfrastructure.onEntityDisposed((message) => forgetEntity(message, services)),
    events.misc.onErrorToast(({ message, action }) => {
      const open = (url: string) => ipcClient.system.openExternalUrl(url).catch(showError);
      showError(
        message,
        action && { action: { label: action.label, onClick: () => void open(action.url) } },
      );
    }),
    events.agent.onTodosUpdate(({ chatId, todos }) =>
      store.set(chatTodosAtom, withEntry(store.get(chatTodosAtom), chatId, todos)),
    ),
    events.misc.onChatStreamStart(({ chatId }) =>
      store.set(chatTodosAtom, withoutEntry(store.get(chatTodosAtom), chatId)),
    ),
    // Replaces an older report only: of what an agent is still mending, nobody has asked for one.
    events.agent.onProblemsUpdate(({ appId, problems }) => {
      const queryKey = queryKeys.problems.byApp({ appId });
      queryClient.setQueryData(queryKey, (shown) => shown && problems);
    }),
    // Comes last, so that the listeners stand when the host begins to send, and ends first.
    reportSelection({ ...services, getPath }),
  ];
  ipcClient.misc.rendererErrorToastReady().catch(logFailure("announce readiness for error toasts"));

  return () => {
    for (const end of ends.toReversed()) end();
  };
}

/**
 * The user may come from a program beside this window in which he has edited one of them. Queries repeat
 * themselves only after the window was hidden.
 */
const readShownFilesAgain = (queryClient: QueryClient) =>
  queryClient.refetchQueries({
    queryKey: queryKeys.appFiles.all,
    type: "active",
    stale: true,
    // Each card of a long chat would parse its file.
    predicate: ({ queryKey }) => !queryKey.includes("office-tree"),
  });

/** The last deletion that each registry was notified of; the host may tell it twice. */
const disposedEpochs = new WeakMap<EntityDisposalRegistry, number>();

function forgetEntity(
  { epoch, entity }: EntityDisposedMessage,
  { store, queryClient, entityDisposal: registry }: WindowInfrastructureServices,
): void {
  if (epoch <= (disposedEpochs.get(registry) ?? 0)) return;
  disposedEpochs.set(registry, epoch);
  const { kind, id } = entity;
  const selection = kind === "app" ? selectedAppIdAtom : selectedChatIdAtom;
  try {
    if (store.get(selection) === id) store.set(selection, null);
    if (kind === "app" && store.get(homeSelectedAppAtom)?.id === id)
      store.set(homeSelectedAppAtom, null);
    // A page that shows the chat asks for it again, and learns that it is gone.
    if (kind === "chat")
      void queryClient.resetQueries({ queryKey: queryKeys.chats.detail({ chatId: id }) });
    if (kind === "app") registry.disposeForApp(id);
    else registry.disposeForChat(id);
  } catch (error) {
    console.error("Window-local entity disposal failed", entity, error);
  }
}
