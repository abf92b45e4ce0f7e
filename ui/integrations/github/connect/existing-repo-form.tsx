/*
 * Builds the operation that links the app to a repository the user already has. The chosen
 * repository determines which branches are loaded, and a branch is preselected from them unless
 * the user picks one or types a name. The operation stays null until there is a branch, which in
 * turn needs a repository.
 */
import { useQuery } from "@tanstack/react-query";
import { Pencil } from "lucide-react";
import { useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { GitHubOps } from "../ops/use-github-ops.ts";
import { useGitHubRepos } from "#ui/base/data/use-github-repos.ts";
import { ConnectForm, isConnecting } from "./connect-form.tsx";
import { useCheckedOutBranch } from "./use-checked-out-branch.ts";

/** No branch can have this name. */
const customBranch = " custom";

export function ExistingRepoForm({ ops }: { ops: GitHubOps }) {
  const { t } = useTranslator("home");
  const { repos, loading } = useGitHubRepos();
  const [fullName, setFullName] = useState<string | null>(null);
  // "ann/blog" gives the owner "ann" and the repo "blog". Without a choice both are empty, which
  // keeps the branches from being loaded.
  const [owner = "", repo = ""] = fullName?.split("/") ?? [];
  const { branches, isLoading } = useRepoBranches(owner, repo);

  // Null leaves the choice to the defaults below, which can still change as the branches and the
  // current branch arrive.
  const [chosen, setChosen] = useState<string | null>(null);
  const [typed, setTyped] = useState("");
  const current = useCheckedOutBranch(ops.appId);
  // The user's choice wins, then the checked-out branch if the repository has it, then "main" or
  // "master", whichever is listed first, then the first branch. With "mine" checked out and the
  // list "develop", "master", "main", the result is "master". It is undefined while the list is
  // empty.
  const selected =
    chosen ??
    branches.find((name) => name === current) ??
    branches.find((name) => name === "main" || name === "master") ??
    branches[0];
  // The custom entry stands for the text field. Blank text becomes an empty string, which leaves
  // `op` null and the button disabled.
  const branch = selected === customBranch ? typed.trim() : selected;

  return (
    <ConnectForm
      ops={ops}
      op={
        branch
          ? { type: "connect-repo", mode: "existing", owner, repo, branch, thenAutoPush: true }
          : null
      }
      submitText={t("integrations.github.connectToRepo")}
      busyText={t("common:connecting")}
    >
      <Field
        label={t("integrations.github.selectRepository")}
        disabled={loading || isConnecting(ops)}
      >
        <Select
          size="lg"
          placeholder={t(
            loading
              ? "integrations.github.loadingRepositories"
              : "integrations.github.selectARepository",
          )}
          value={fullName}
          options={repos.map(({ full_name: value, private: isPrivate }) => ({
            value,
            label: isPrivate ? t("integrations.github.private", { repository: value }) : value,
          }))}
          onValueChange={(next) => {
            setFullName(next);
            // A branch belongs to the repository it was chosen for. Without these resets, the
            // former choice or typed name would be submitted with the new repository.
            setChosen(null);
            setTyped("");
          }}
        />
      </Field>
      <Field
        label={t("integrations.github.branch")}
        disabled={!repo || isLoading || isConnecting(ops)}
      >
        <Select
          size="lg"
          placeholder={t(
            isLoading ? "integrations.github.loadingBranches" : "integrations.github.selectABranch",
          )}
          value={selected ?? null}
          onValueChange={setChosen}
          options={[
            ...branches.map((name) => ({ value: name, label: name })),
            {
              value: customBranch,
              icon: <Pencil />,
              label: t("integrations.github.typeCustomBranch"),
            },
          ]}
        />
      </Field>
      {selected === customBranch && (
        <TextField
          mono
          size="lg"
          aria-label={t("integrations.github.typeCustomBranch")}
          placeholder={t("integrations.github.enterBranchName")}
          disabled={isConnecting(ops)}
          value={typed}
          onValueChange={setTyped}
        />
      )}
    </ConnectForm>
  );
}

/** An empty repository offers "main", which the first push creates. */
function useRepoBranches(owner: string, repo: string) {
  const { data, isLoading } = useQuery({
    queryKey: queryKeys.github.branches({ owner, repo }),
    queryFn: () => ipcClient.github.getRepoBranches({ owner, repo }),
    // The cache keeps GitHub's answer, and only the names go to the form.
    select: (branches) => (branches.length > 0 ? branches.map(({ name }) => name) : ["main"]),
    enabled: repo !== "",
    gcTime: 0,
    meta: { showErrorToast: true },
  });
  // An empty list means that the branches are not loaded; a loaded but empty repository has "main"
  // in it.
  return { branches: data ?? [], isLoading };
}
