import { skipToken, useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import type { CustomThemeRecord, ThemeRecord } from "#bridge/contracts/template.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

const noThemes: readonly ThemeRecord[] = [];
const noCustomThemes: readonly CustomThemeRecord[] = [];

/** What the settings hold when the user wants none. */
export const noTheme = "";

/** How an app or the settings name a custom theme. */
export const customThemeSelectionId = (id: number): string => `custom:${id}`;

/** The built-in themes. */
export function useThemes() {
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.themes.all,
    queryFn: () => ipcClient.template.getThemes(),
    meta: { showErrorToast: true },
  });
  return { themes: data ?? noThemes, isLoading, error, refetch };
}

export function useCustomThemes() {
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.customThemes.all,
    queryFn: () => ipcClient.template.getCustomThemes(),
    meta: { showErrorToast: true },
  });
  return { customThemes: data ?? noCustomThemes, isLoading, error, refetch };
}

export function useAppTheme(appId: number | null) {
  const queryClient = useQueryClient();
  const queryKey = queryKeys.appTheme.byApp({ appId: appId ?? 0 });
  const { data, isLoading, error } = useQuery({
    queryKey,
    queryFn: appId === null ? skipToken : () => ipcClient.template.getAppTheme({ appId }),
  });
  const invalidate = () => queryClient.invalidateQueries({ queryKey });
  return { themeId: data ?? null, isLoading, error, invalidate };
}

function useCustomThemeChange<Input, Output>(change: (input: Input) => Promise<Output>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (input: Input) => change(input),
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.customThemes.all }),
  });
}

// The caller reports the failures of these three.
export const useCreateCustomTheme = () =>
  useCustomThemeChange(ipcClient.template.createCustomTheme);
export const useUpdateCustomTheme = () =>
  useCustomThemeChange(ipcClient.template.updateCustomTheme);
export const useDeleteCustomTheme = () =>
  useCustomThemeChange(ipcClient.template.deleteCustomTheme);
