/*
 * Builds the operation that creates a repository from a name and a branch. Until the user types,
 * both fields follow a suggestion, made from the folder's name and the checked-out branch. A typed
 * name is checked with GitHub after a pause, and the operation is withheld when the name is blank
 * or known to be taken.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { suggestRepoName } from "#bridge/shared/app-names.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Field } from "#ui/kit/field.tsx";
import { Status } from "#ui/kit/status.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useDebouncedValue } from "#ui/base/hooks/use-debounced-value.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { GitHubOps } from "../ops/use-github-ops.ts";
import { ConnectForm, isConnecting } from "./connect-form.tsx";
import { useCheckedOutBranch } from "./use-checked-out-branch.ts";

const typingPauseMs = 500;

export function CreateRepoForm({ ops, folderName }: { ops: GitHubOps; folderName: string }) {
  const { t } = useTranslator("home");
  // Null means untouched. A cleared field is an empty string, which `??` keeps, so the suggestion
  // does not come back while the user empties the field to type another name.
  const [typedName, setTypedName] = useState<string | null>(null);
  const current = useCheckedOutBranch(ops.appId);
  const [typedBranch, setBranch] = useState<string | null>(null);
  // The current branch may become known after the first render; the field then changes from "main"
  // to it, unless the user has typed.
  const branch = typedBranch ?? current ?? "main";
  const repo = typedName ?? suggestRepoName(folderName);
  // A suggested name is not checked: the empty string passed for it keeps the query disabled.
  const { available, isChecking, problem } = useRepoAvailability(typedName ?? "");
  // Only a definite `false` blocks. While the check is pending or after it has failed, `available`
  // is undefined and the form can be submitted.
  const isUsable = repo.trim() !== "" && available !== false;
  return (
    <ConnectForm
      ops={ops}
      op={
        isUsable
          ? { type: "connect-repo", mode: "create", org: "", repo, branch, thenAutoPush: true }
          : null
      }
      submitText={t("integrations.github.createRepo")}
      busyText={t("common:creating")}
    >
      <Field
        label={t("integrations.github.repositoryName")}
        disabled={isConnecting(ops)}
        error={problem}
        description={
          isChecking ? (
            <Status variant="busy">{t("integrations.github.checkingAvailability")}</Status>
          ) : (
            available && <Status variant="ok">{t("integrations.github.repoAvailable")}</Status>
          )
        }
      >
        <TextField size="lg" value={repo} onValueChange={setTypedName} />
      </Field>
      <Field label={t("integrations.github.branch")} disabled={isConnecting(ops)}>
        <TextField
          mono
          size="lg"
          placeholder={t("integrations.github.main")}
          value={branch}
          onValueChange={setBranch}
        />
      </Field>
    </ConnectForm>
  );
}

/** `available` is undefined until GitHub has replied about this very name. */
function useRepoAvailability(repo: string) {
  const { t } = useTranslator("home");
  // False from a keystroke until the delayed copy has caught up, which keeps half-typed names from
  // being asked about.
  const isSettled = useDebouncedValue(repo, typingPauseMs) === repo;
  const { data, error, isFetching } = useQuery({
    queryKey: queryKeys.github.availability({ repo }),
    queryFn: () => ipcClient.github.isRepoAvailable({ org: "", repo }),
    enabled: isSettled && repo.trim() !== "",
    gcTime: 0,
  });
  let problem: string | undefined;
  // `||` rather than `??`, so that an empty message also gives way to the translated text.
  if (error) problem = errorMessage(error) || t("integrations.github.failedCheckRepoAvailability");
  else if (data?.available === false)
    problem = data.error || t("integrations.github.repositoryNameNotAvailable");
  return { available: data?.available, isChecking: isFetching, problem };
}
