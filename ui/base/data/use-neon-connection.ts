import { skipToken, useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useApp } from "./use-apps.ts";
import { queryKeys } from "../query-keys.ts";
import { useSettings } from "./use-settings.ts";

/** The user's Neon account, and the project that an app is linked to. */
export function useNeonConnection(appId: number | null) {
  const isConnected = Boolean(useSettings().settings?.neon?.accessToken);
  const { app } = useApp(appId);
  const projectId = app?.neonProjectId ?? null;
  const linked = appId !== null && projectId !== null ? { appId, projectId } : null;
  const branchId = app?.neonActiveBranchId ?? app?.neonDevelopmentBranchId ?? null;

  const projects = useQuery({
    queryKey: queryKeys.neon.projects,
    queryFn: isConnected ? () => ipcClient.neon.listProjects() : skipToken,
  });
  const project = useQuery({
    queryKey: queryKeys.neon.project({ appId: appId ?? 0, projectId }),
    queryFn: linked ? () => ipcClient.neon.getProject(linked) : skipToken,
  });
  // The host finds the branch itself; it is in the key so that a switch of branches asks again.
  const emailConfig = useQuery({
    queryKey: queryKeys.neon.emailPasswordConfig({ appId: appId ?? 0, branchId }),
    queryFn: linked && branchId ? () => ipcClient.neon.getEmailPasswordConfig(linked) : skipToken,
  });

  return {
    isConnected,
    projects: projects.data?.projects ?? [],
    isLoadingProjects: projects.isLoading,
    isFetchingProjects: projects.isFetching,
    projectsError: projects.error,
    refetchProjects: projects.refetch,
    projectInfo: project.data,
    branches: project.data?.branches ?? [],
    isLoadingBranches: project.isLoading,
    branchesError: project.error,
    refetchBranches: project.refetch,
    emailPasswordConfig: emailConfig.data,
  };
}
