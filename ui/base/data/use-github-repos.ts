import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** The signed-in user's repositories, the most recently updated first. */
export function useGitHubRepos() {
  const { data, isLoading, error } = useQuery({
    queryKey: queryKeys.github.repos,
    queryFn: () => ipcClient.github.listRepos(),
    // Nothing tells the window of a repository that was just created.
    staleTime: 0,
    meta: { showErrorToast: true },
  });
  return { repos: data ?? [], loading: isLoading, error };
}
