import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import type { ProviderSetting } from "#bridge/shared/settings/accounts.ts";
import { useSaveProviderSetting } from "./use-save-provider-setting.ts";

/**
 * The fields of a form show what is saved, with the user's edits on top until those are saved. The
 * others stay as they are stored: an empty one may stand for a key that can't be read now.
 */
export function useCredentials<Values extends Record<string, string>>(
  providerId: string,
  /** By the names that they have in the setting. */
  saved: Values,
  /** Throws for values that must not be saved. */
  toSetting: (values: Values) => ProviderSetting,
) {
  const saveSetting = useSaveProviderSetting(providerId);
  const [edits, setEdits] = useState<Partial<Values>>({});
  const values: Values = { ...saved, ...edits };
  const save = useMutation({
    mutationFn: async () => {
      const setting = Object.entries(toSetting(values));
      await saveSetting(Object.fromEntries(setting.filter(([name]) => Object.hasOwn(edits, name))));
    },
    onSuccess: () => setEdits({}),
  });
  return {
    values,
    isChanged: Object.keys(edits).some((name) => values[name] !== saved[name]),
    edit(name: keyof Values, value: string) {
      setEdits({ ...edits, [name]: value });
      if (!save.isPending) save.reset();
    },
    save,
  };
}

export const secretOrNone = (value: string | undefined) => (value ? { value } : undefined);
