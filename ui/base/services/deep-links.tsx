import { useNavigate } from "@tanstack/react-router";
import { createContext, type ReactNode, use, useEffect, useMemo, useState } from "react";
import type { DeepLinkReceivedMessage } from "#bridge/contracts/misc.ts";
import { deepLinkBus } from "./shell-events.ts";

/** `timestamp` tells two equal links apart. */
export type ReceivedDeepLink = DeepLinkReceivedMessage & { timestamp: number };

interface DeepLinkState {
  lastDeepLink: ReceivedDeepLink | null;
  /** Whoever has handled the link calls this, so that nobody handles it again. */
  clearLastDeepLink: () => void;
}

const DeepLinkContext = createContext<DeepLinkState>({
  lastDeepLink: null,
  clearLastDeepLink: () => {},
});

/** The pages on which links of these types are handled. */
const pages = { "add-mcp-server": "/plugins", "add-prompt": "/library" } as const;

/** Keeps the last link that another program opened, and shows the page that handles it. */
export function DeepLinkProvider({ children }: { children: ReactNode }) {
  const [lastDeepLink, setLastDeepLink] = useState<ReceivedDeepLink | null>(null);
  const navigate = useNavigate();

  useEffect(
    () =>
      deepLinkBus.subscribe((link) => {
        setLastDeepLink({ ...link, timestamp: Date.now() });
        if (link.type in pages) void navigate({ to: pages[link.type as keyof typeof pages] });
      }),
    [navigate],
  );

  const state = useMemo(
    () => ({ lastDeepLink, clearLastDeepLink: () => setLastDeepLink(null) }),
    [lastDeepLink],
  );
  return <DeepLinkContext value={state}>{children}</DeepLinkContext>;
}

export const useDeepLink = (): DeepLinkState => use(DeepLinkContext);
