import { useQuery, useQueryClient } from "@tanstack/react-query";
import { nodejsStatusQuery } from "#ui/base/data/nodejs-status.ts";

/** The Node.js that runs the apps. It is checked at every showing: the user may have installed one. */
export function useNodeStatus() {
  const queryClient = useQueryClient();
  const { data: status, isFetching } = useQuery({ ...nodejsStatusQuery, refetchOnMount: "always" });
  return {
    status,
    isChecking: isFetching,
    refresh: () => queryClient.invalidateQueries({ queryKey: nodejsStatusQuery.queryKey }),
  };
}
