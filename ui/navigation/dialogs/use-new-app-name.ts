import { useAppFolderNamePreview, useAppNameCheck } from "#ui/base/data/use-app-names.ts";
import { useDebouncedValue } from "#ui/base/hooks/use-debounced-value.ts";

const typingPauseMs = 150;

/** Follows the name that a person types for a new app, and asks the host whether it can be used. */
export function useNewAppName(text: string) {
  const name = text.trim();
  const checkedName = useDebouncedValue(name, typingPauseMs);
  const check = useAppNameCheck(checkedName);
  const { data: folderName } = useAppFolderNamePreview(checkedName);

  // Results for an earlier text say nothing about this one.
  const isSettled = checkedName === name;
  const isTaken = isSettled && check.data?.exists === true;
  return {
    name,
    isTaken,
    isChecking: check.isLoading,
    checkError: check.error,
    isUsable: name !== "" && isSettled && !check.isLoading && !isTaken,
    /** The folder that the app would get, where it is not the name itself. */
    otherFolderName: isSettled && !isTaken && folderName !== name ? folderName : undefined,
  };
}
