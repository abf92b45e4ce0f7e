/*
 * Lists the local branches that carry the preview prefix, with a button that switches to each. The
 * preview comes in from the caller, and a switch goes through its `send`, so it follows the same
 * state and limits as other version actions.
 */
import { useQuery } from "@tanstack/react-query";
import { previewBranchPrefix } from "#bridge/shared/git-ref.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import type { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface KeptBranchesProps {
  appId: number;
  preview: ReturnType<typeof useVersionPreview>;
}

/** Leads to work that an undo has replaced, or that was committed while viewing an old version. */
export function KeptBranches({ appId, preview }: KeptBranchesProps) {
  const { t } = useTranslator("home");
  const { data } = useQuery({
    queryKey: queryKeys.branches.local({ appId }),
    queryFn: () => ipcClient.github.listLocalBranches({ appId }),
  });
  // The current branch is left out, since there is nothing to switch to. Without data this is
  // undefined, not an empty list.
  const kept = data?.branches.filter(
    (branch) => branch.startsWith(previewBranchPrefix) && branch !== data.current,
  );
  // Covers a query that has no data yet or has failed, as well as a list without a match: none of
  // them leaves an empty box.
  if (!kept?.length) return null;
  // The branch name serves as key, as Git has no two local branches of the same name.
  const renderBranch = (branch: string) => (
    <Banner
      key={branch}
      action={
        <Button
          size="sm"
          disabled={!preview.projection.capabilities.canSwitchBranch}
          onClick={() => preview.send({ type: "SWITCH_BRANCH", appId, branch })}
        >
          {t("preview.history.switch")}
        </Button>
      }
    >
      {t("preview.history.changesVersionLacksKept", { branch })}
    </Banner>
  );
  return (
    <div className="flex max-h-1/3 shrink-0 flex-col gap-2 overflow-y-auto border-b px-3 py-2">
      {kept.map(renderBranch)}
    </div>
  );
}
