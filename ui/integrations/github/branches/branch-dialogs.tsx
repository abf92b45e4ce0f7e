/*
 * Holds the dialogs that collect what a branch operation needs and confirm it. Each builds a
 * GitHubOp from its props and fields on every render and hands it to OperationDialog, which sends
 * it through ops.request and watches ops for the result. The fields' state lives in the single
 * dialogs, so it lasts as long as they stay mounted. A success closes the dialog through
 * onOpenChange.
 */
import { useQuery } from "@tanstack/react-query";
import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import type { GitHubOp } from "#bridge/shared/machines/github-ops.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { CommitList } from "../ops/commit-list.tsx";
import type { GitHubOps } from "../ops/use-github-ops.ts";
import type { BranchInventory } from "./use-branch-inventory.ts";

interface BranchDialogProps {
  ops: GitHubOps;
  inventory: BranchInventory;
  branch: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/**
 * The keys double as the BranchAction values, so a new entry here becomes an action that callers
 * can open.
 */
export const branchDialogs = {
  create: CreateBranchDialog,
  rename: RenameBranchDialog,
  merge: MergeBranchDialog,
  delete: DeleteBranchDialog,
};
export type BranchAction = keyof typeof branchDialogs;

function CreateBranchDialog(props: BranchDialogProps) {
  const { t } = useTranslator("home");
  const [name, setName] = useState("");
  // While this is null the operation carries no from at all, since spreading null adds nothing.
  // Picking the first option sends the text HEAD just like a branch name.
  const [from, setFrom] = useState<string | null>(null);
  return (
    <OperationDialog
      {...props}
      op={{ type: "create-branch", name: name.trim(), thenSwitch: true, ...(from && { from }) }}
      isComplete={name.trim() !== ""}
      title={t("integrations.githubBranch.createBranchTitle")}
      description={t("integrations.githubBranch.createBranchDescription")}
      confirmText={t("integrations.githubBranch.createBranch")}
      busyText={t("common:creating")}
    >
      <Field label={t("integrations.githubBranch.branchName")}>
        <TextField
          mono
          size="lg"
          placeholder={t("integrations.githubBranch.branchNamePlaceholder")}
          value={name}
          onValueChange={setName}
        />
      </Field>
      <Field label={t("integrations.githubBranch.sourceBranch")}>
        <Select
          size="lg"
          placeholder={t("integrations.githubBranch.sourceBranchPlaceholder")}
          value={from}
          onValueChange={setFrom}
          options={[
            { value: "HEAD", label: t("integrations.github.headCurrent") },
            ...props.inventory.branches.map((branch) => ({ value: branch, label: branch })),
          ]}
        />
      </Field>
    </OperationDialog>
  );
}

function RenameBranchDialog(props: BranchDialogProps) {
  const { t } = useTranslator("home");
  const { branch } = props;
  // React reads this initial value on the first render only. It fits because each opening mounts
  // the dialog anew; without that, the name of an earlier branch would stay in the field.
  const [name, setName] = useState(branch);
  return (
    <OperationDialog
      {...props}
      op={{ type: "rename-branch", oldBranch: branch, newBranch: name.trim() }}
      isComplete={name.trim() !== ""}
      title={t("integrations.githubBranch.renameBranch")}
      description={t("integrations.githubBranch.renameBranchDescription", { name: branch })}
      confirmText={t("integrations.githubBranch.rename")}
      busyText={t("integrations.github.renaming")}
    >
      <Field label={t("integrations.githubBranch.newName")}>
        <TextField mono size="lg" placeholder={branch} value={name} onValueChange={setName} />
      </Field>
    </OperationDialog>
  );
}

function MergeBranchDialog(props: BranchDialogProps) {
  const { t } = useTranslator("home");
  const { branch, inventory } = props;
  // Without children OperationDialog renders no form, so the confirm button is the one way to
  // submit.
  return (
    <OperationDialog
      {...props}
      op={{ type: "merge", branch }}
      title={t("integrations.githubBranch.mergeBranch")}
      description={t("integrations.githubBranch.mergeBranchConfirmation", {
        source: branch,
        target: inventory.currentBranch ?? "",
      })}
      confirmText={t("integrations.githubBranch.merge")}
      busyText={t("integrations.githubBranch.merging")}
    />
  );
}

function DeleteBranchDialog(props: BranchDialogProps) {
  const { t } = useTranslator("home");
  const { branch, open, ops } = props;
  const { appId } = ops;
  // Loads the commits to warn about before the branch goes. The query runs only while the dialog
  // is open, and gcTime 0 drops the result as soon as nothing uses it, so a later opening doesn't
  // start from an old list.
  const { data: commits = [], isPending } = useQuery({
    queryKey: queryKeys.branches.onlyOn({ appId, branch }),
    queryFn: () => ipcClient.github.listCommitsOnlyOn({ appId, branch }),
    enabled: open,
    gcTime: 0,
    meta: { showErrorToast: true },
  });
  // The delete button stays disabled while the commits are still loading, so the warning isn't
  // missed by a quick click.
  return (
    <OperationDialog
      {...props}
      op={{ type: "delete-branch", branch }}
      isComplete={!isPending}
      title={t("integrations.githubBranch.deleteBranch")}
      description={t("integrations.githubBranch.deleteBranchConfirmation", { name: branch })}
      confirmText={t("integrations.githubBranch.deleteBranch")}
      busyText={t("common:deleting")}
    >
      {commits.length > 0 && (
        <Banner
          variant="warn"
          title={t("integrations.githubBranch.commitsOnlyHere", { count: commits.length })}
        >
          <CommitList commits={commits} />
        </Banner>
      )}
    </OperationDialog>
  );
}

interface OperationDialogProps extends BranchDialogProps {
  op: GitHubOp;
  /** Whether the user has filled in what the operation needs. */
  isComplete?: boolean;
  title: string;
  description: string;
  confirmText: string;
  busyText: string;
  children?: ReactNode;
}

/** Stays open while its operation runs, and with the user's input when that fails. */
function OperationDialog({
  ops,
  op,
  isComplete = true,
  open,
  onOpenChange,
  title,
  description,
  confirmText,
  busyText,
  children,
}: OperationDialogProps) {
  const { t } = useTranslator();
  // Compared by type alone, since op is a new object on each render.
  const isRunning = ops.runningOperation?.type === op.type;
  // Only a deletion locks its cancel button while it runs; for the others, cancel closes the
  // dialog and sends nothing to stop the operation.
  const isDeletion = op.type === "delete-branch";

  // By the revision, since the banner of an earlier success still shows when the dialog opens.
  const [requestedAt, setRequestedAt] = useState(Infinity);
  // Infinity keeps this false until the first submit. Submitting at revision 7 stores 7, so an old
  // success banner at 7 doesn't count, but a success or conflicts at 8 do. A failure without
  // conflicts at 8 leaves it false, and the next submit stores 8.
  const isDone =
    ops.revision > requestedAt && (ops.banner?.kind === "success" || ops.conflicts !== null);
  // An effect event sees the latest onOpenChange, so the effect can depend on isDone alone and
  // doesn't run again for each new callback.
  const close = useEffectEvent(() => onOpenChange(false));
  useEffect(() => {
    if (isDone) close();
  }, [isDone]);

  const canSubmit = isComplete && ops.capabilities.canMutateBranches;
  const submit = () => {
    setRequestedAt(ops.revision);
    ops.request(op);
  };

  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={title}
      description={description}
      footer={
        <>
          <Button disabled={isDeletion && isRunning} onClick={() => onOpenChange(false)}>
            {t("cancel")}
          </Button>
          <Button
            variant={isDeletion ? "danger" : "ink"}
            busy={isRunning}
            disabled={!canSubmit}
            onClick={submit}
          >
            {isRunning ? busyText : confirmText}
          </Button>
        </>
      }
    >
      {children && (
        <form
          className="flex flex-col gap-3"
          onSubmit={(event) => {
            // Keeps the browser from submitting the form itself and reloading the page.
            event.preventDefault();
            // Enter doesn't go through the confirm button, so the condition that disables that
            // button is checked again here.
            if (canSubmit) submit();
          }}
        >
          {children}
          {/* Lets Enter submit a form of more than one field. */}
          <button type="submit" hidden />
        </form>
      )}
    </Dialog>
  );
}
