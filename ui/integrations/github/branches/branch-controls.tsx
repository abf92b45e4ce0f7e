/*
 * Puts the branch picker, an actions menu, the branch list and their dialogs together. What is
 * shown comes from the inventory, and what may be done from ops.capabilities; operations go out
 * through ops.request, either directly from here or from a dialog after confirmation. The local
 * state says which dialog is open and for which branch. BranchList opens dialogs through the same
 * openDialog as the menu.
 */
import { ArrowDownToLine, Ellipsis, GitBranch, Plus, RefreshCw } from "lucide-react";
import { useState } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { GitHubOps } from "../ops/use-github-ops.ts";
import { BlockedSwitchDialog } from "./blocked-switch-dialog.tsx";
import { type BranchAction, branchDialogs } from "./branch-dialogs.tsx";
import { BranchList } from "./branch-list.tsx";
import { useBranchInventory } from "./use-branch-inventory.ts";

/** Switches, creates, merges, renames and deletes the branches of an app. */
export function BranchControls({ ops }: { ops: GitHubOps }) {
  const { t } = useTranslator("home");
  const { inventory, isPending } = useBranchInventory(ops.appId);
  const { branches, currentBranch } = inventory;
  // Switching has a flag of its own: the picker obeys canSwitchBranches, while the menu, its items
  // and the list obey canMutateBranches.
  const { canMutateBranches, canSwitchBranches } = ops.capabilities;
  const running = ops.runningOperation?.type;

  // Stays undefined until the first dialog opens. Closing sets open to false and keeps the rest,
  // so the dialog remains mounted with its action and branch.
  const [dialog, setDialog] = useState<{
    action: BranchAction;
    branch: string;
    open: boolean;
    opening: number;
  }>();
  // Raises the count on every opening, which gives the dialog a new key and so fresh fields. The
  // first opening is 1, closing leaves it at 1, and the next one is 2, even for the same action
  // and branch. Creating a branch has no existing one as its subject, hence the empty default.
  const openDialog = (action: BranchAction, branch = "") =>
    setDialog({ action, branch, open: true, opening: (dialog?.opening ?? 0) + 1 });
  const BranchDialog = dialog && branchDialogs[dialog.action];

  // Picking the branch that is already current sends no request. The spinner replaces the menu's
  // icon for a fetch, a pull or a switch only; during a merge, for instance, the icon stays.
  return (
    <div>
      <div className="flex gap-1">
        <Select
          aria-label={
            running === "switch"
              ? t("integrations.github.switchingBranches")
              : t("integrations.githubBranch.selectBranch")
          }
          className="min-w-0 flex-1"
          placeholder={t("integrations.githubBranch.selectBranch")}
          value={currentBranch}
          disabled={!canSwitchBranches || isPending}
          options={branches.map((branch) => ({
            value: branch,
            icon: <GitBranch />,
            label: <CurrentBranchDisplay branch={branch} />,
          }))}
          onValueChange={(branch) =>
            branch !== currentBranch && ops.request({ type: "switch", branch })
          }
        />
        <Menu
          align="end"
          trigger={
            <IconButton
              label={t("integrations.github.branchActions")}
              disabled={!canMutateBranches}
            >
              {running && ["fetch", "pull", "switch"].includes(running) ? (
                <Spinner />
              ) : (
                <Ellipsis />
              )}
            </IconButton>
          }
        >
          <MenuItem
            icon={<Plus />}
            disabled={!canMutateBranches}
            onClick={() => openDialog("create")}
          >
            {t("integrations.githubBranch.createNewBranch")}
          </MenuItem>
          <MenuItem
            icon={<RefreshCw />}
            disabled={!canMutateBranches}
            onClick={() => ops.request({ type: "fetch" })}
          >
            {t("integrations.githubBranch.refreshBranches")}
          </MenuItem>
          <MenuItem
            icon={<ArrowDownToLine />}
            disabled={!canMutateBranches}
            onClick={() => ops.request({ type: "pull" })}
          >
            {t("integrations.github.gitPull")}
          </MenuItem>
        </Menu>
      </div>
      <BranchList inventory={inventory} disabled={!canMutateBranches} onAction={openDialog} />
      {BranchDialog && (
        <BranchDialog
          // Stays while it fades out; the next opening starts anew.
          key={dialog.opening}
          ops={ops}
          inventory={inventory}
          branch={dialog.branch}
          open={dialog.open}
          onOpenChange={(open) => setDialog({ ...dialog, open })}
        />
      )}
      <BlockedSwitchDialog ops={ops} />
    </div>
  );
}

function CurrentBranchDisplay({ branch }: { branch: string }) {
  const { t } = useTranslator("home");
  return (
    <>
      <span className="text-2">{t("integrations.githubBranch.branchLabel")}</span>{" "}
      <span className="font-mono text-code">{branch}</span>
    </>
  );
}
