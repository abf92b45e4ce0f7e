import { createContext, type ReactNode, use, useEffect, useState } from "react";
import { type EntityDisposer, EntityDisposalRegistry } from "#bridge/shared/entity-disposal.ts";
import type { EntityRef } from "#bridge/shared/window-sessions.ts";

const EntityDisposalContext = createContext<EntityDisposalRegistry | null>(null);

/** Holds the registry through which this window forgets deleted apps and chats. */
export function EntityDisposalProvider({ children }: { children: ReactNode }) {
  const [registry] = useState(() => new EntityDisposalRegistry());
  return <EntityDisposalContext value={registry}>{children}</EntityDisposalContext>;
}

export function useEntityDisposal(): EntityDisposalRegistry {
  const registry = use(EntityDisposalContext);
  if (!registry) throw new Error("useEntityDisposal requires EntityDisposalProvider");
  return registry;
}

/**
 * Calls `handler` with the id of every app or chat that is deleted while the view is mounted.
 * Inactive outside of a provider.
 */
export function useEntityDeletedHandler(kind: EntityRef["kind"], handler: EntityDisposer): void {
  const registry = use(EntityDisposalContext);
  useEffect(
    () => (kind === "app" ? registry?.onAppDeleted(handler) : registry?.onChatDeleted(handler)),
    [registry, kind, handler],
  );
}
