/*
 * Lists the branches in a collapsible card and offers actions on them. It changes nothing itself:
 * a menu item passes its action and branch to onAction, and the owner decides what follows.
 */
import { Ellipsis, GitBranch, GitMerge, Pencil, Trash2 } from "lucide-react";
import { cn } from "#ui/kit/cn.ts";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { BranchAction } from "./branch-dialogs.tsx";
import type { BranchInventory } from "./use-branch-inventory.ts";

interface BranchListProps {
  inventory: BranchInventory;
  disabled: boolean;
  onAction: (action: BranchAction, branch: string) => void;
}

export function BranchList({
  inventory: { branches, currentBranch },
  disabled,
  onAction,
}: BranchListProps) {
  const { t } = useTranslator("home");
  // Builds the menu for one row; the branch it closes over is the one merged from, renamed or
  // deleted. The merge goes into currentBranch, and the row of currentBranch itself gets no menu.
  const menuOf = (branch: string) => (
    <Menu
      align="end"
      trigger={
        <IconButton
          size="sm"
          label={t("integrations.github.actionsFor", { branch })}
          disabled={disabled}
        >
          <Ellipsis />
        </IconButton>
      }
    >
      <MenuItem icon={<GitMerge />} disabled={disabled} onClick={() => onAction("merge", branch)}>
        {t("integrations.githubBranch.mergeInto", { branch: currentBranch ?? "" })}
      </MenuItem>
      <MenuItem icon={<Pencil />} disabled={disabled} onClick={() => onAction("rename", branch)}>
        {t("integrations.githubBranch.rename")}
      </MenuItem>
      <MenuSeparator />
      <MenuItem
        danger
        icon={<Trash2 />}
        disabled={disabled}
        onClick={() => onAction("delete", branch)}
      >
        {t("common:delete")}
      </MenuItem>
    </Menu>
  );
  // Rows appear from two branches on: with main alone the card has no list. With dev and main, and
  // main current, both rows show, main is highlighted and only dev has a menu. The branch name
  // serves as the key, so branches must hold no duplicates.
  return (
    <Collapsible
      variant="card"
      title={t("integrations.githubBranch.branches")}
      description={t("integrations.githubBranch.branchesDescription")}
      className="mt-2"
    >
      {branches.length > 1 && (
        <ul className="max-h-sm overflow-y-auto">
          {branches.map((branch) => (
            <li
              key={branch}
              aria-current={branch === currentBranch}
              className={cn(
                "flex h-control items-center gap-2 rounded-2 pr-1 pl-2 icon-14",
                branch === currentBranch && "bg-select font-semibold",
              )}
            >
              <GitBranch className="text-2" />
              <span className="min-w-0 flex-1 truncate font-mono text-code">{branch}</span>
              {branch !== currentBranch && menuOf(branch)}
            </li>
          ))}
        </ul>
      )}
    </Collapsible>
  );
}
