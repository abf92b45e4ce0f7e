import { useQuery } from "@tanstack/react-query";
import type { Skill } from "#bridge/contracts/skill.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

const noSkills: readonly Skill[] = [];

export function useSkills({ enabled = true } = {}) {
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.skills.list,
    queryFn: () => ipcClient.skill.listSkills(),
    enabled,
    // The user may have put a file into their folder.
    staleTime: 0,
    meta: { showErrorToast: true },
  });
  return { skills: data?.skills ?? noSkills, isLoading, error, refetch };
}
