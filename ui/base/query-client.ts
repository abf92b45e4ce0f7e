import { MutationCache, type Query, QueryCache, QueryClient } from "@tanstack/react-query";
import { shareUnchanged } from "./state/share-unchanged.ts";
import { showError } from "./toasts/toasts.tsx";

interface Meta extends Record<string, unknown> {
  /** Shows a failure; without it the caller deals with it. */
  showErrorToast?: boolean;
}

declare module "@tanstack/react-query" {
  interface Register {
    queryMeta: Meta;
    mutationMeta: Meta;
  }
}

const freshForMs = 60_000;

/** The host answers from this machine, so requests need no network and a failure stays one. */
const toHost = { networkMode: "always", retry: false } as const;

/**
 * A view that mounts asks again for what has failed, but not at once: one that hides its parts while
 * they load would mount them, and ask, for ever.
 */
export const retryOnMount = ({ state }: Pick<Query, "state">) =>
  Date.now() - state.errorUpdatedAt > 5_000;

/** Everything that this window knows from the host; the host says what has changed. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: { ...toHost, retryOnMount, staleTime: freshForMs, structuralSharing: shareUnchanged },
    mutations: toHost,
  },
  queryCache: new QueryCache({
    onError: (error, { meta }) => {
      if (meta?.showErrorToast) showError(error);
    },
  }),
  mutationCache: new MutationCache({
    onError: (error, _variables, _context, { meta }) => {
      if (meta?.showErrorToast) showError(error);
    },
  }),
});
