/*
 * Offers two ways to import from GitHub: picking from the user's repositories, or entering an
 * address. Both tabs take the same two objects: `gitHubImport` holds the address, the name and the
 * running import, and `appImport` lends its commands. In the list each row starts its own import,
 * whereas the address tab only fills in the form and leaves the start to the dialog around it.
 */
import { FolderGit2 } from "lucide-react";
import { gitHubRepoUrl, parseGitHubUrl } from "#bridge/shared/github-url.ts";
import { GitHubSignIn } from "#ui/integrations/github/connect/sign-in.tsx";
import { useGitHubRepos } from "#ui/base/data/use-github-repos.ts";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { Status } from "#ui/kit/status.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { AdvancedOptions } from "./advanced-options.tsx";
import type { AppImport } from "./use-app-import.ts";
import type { GitHubImport } from "./use-github-import.ts";

interface GitHubTabProps {
  appImport: AppImport;
  gitHubImport: GitHubImport;
}

export function GitHubReposTab(props: GitHubTabProps) {
  const { settings } = useSettings();
  // Until the settings are there, nobody can tell whether the user is signed in, so neither the
  // list nor the sign-in is shown.
  if (!settings) return null;
  return settings.githubAccessToken ? <RepoList {...props} /> : <GitHubSignIn />;
}

function RepoList(props: GitHubTabProps) {
  const { t } = useTranslator("home");
  const { repos, loading, error } = useGitHubRepos();
  // `importing` is the URL of the repository being imported, or null. It marks one row as busy and
  // disables the buttons of all rows, so that a second import cannot be started from the list
  // meanwhile.
  const { importing, importRepo } = props.gitHubImport;
  if (loading)
    return <Status variant="busy">{t("integrations.github.loadingRepositories")}</Status>;
  // An error takes the place of the list only when there are no repositories to show. If some are
  // there, they stay usable.
  if (repos.length === 0)
    return (
      <EmptyState
        icon={<FolderGit2 />}
        title={t(error ? "failedFetchRepos" : "noRepositoriesFound")}
      />
    );
  return (
    <>
      <AppNameField {...props} />
      <ul className="max-h-sm divide-y overflow-y-auto rounded-2 border">
        {repos.map(({ name, full_name }) => {
          // This has to be the same string that `importRepo` gets, since the busy row is found by
          // comparing it with `importing`.
          const url = gitHubRepoUrl(`${full_name}.git`);
          return (
            <li
              key={full_name}
              data-testid={`github-repo-row-${full_name.replace(/[^\w-]/g, "-")}`}
              className="flex items-center gap-2 px-3 py-1"
            >
              <div className="min-w-0 flex-1">
                <div className="truncate font-medium">{name}</div>
                <div className="truncate text-small text-2">{full_name}</div>
              </div>
              <Button
                size="sm"
                busy={importing === url}
                disabled={importing !== null || !props.appImport.hasBothCommandsOrNone}
                onClick={() => importRepo(url)}
              >
                {t("import")}
              </Button>
            </li>
          );
        })}
      </ul>
      <AdvancedOptions appImport={props.appImport} disabled={importing !== null} />
    </>
  );
}

export function GitHubUrlTab(props: GitHubTabProps) {
  const { t } = useTranslator("home");
  const { form, change, importing } = props.gitHubImport;
  // Runs when the address field loses focus, so that half-typed addresses suggest nothing. The
  // name is replaced only while it still equals the last suggestion: after "tide" was suggested,
  // an address ending in "tides" changes it to "tides", but a typed "Tide Times" stays.
  const suggestName = () => {
    // An address that cannot be parsed yields no name and leaves the form alone.
    const name = parseGitHubUrl(form.url)?.repo;
    if (name && form.name === form.suggestedName) change({ name, suggestedName: name });
  };
  return (
    <>
      <Field label={t("repositoryUrl")} disabled={importing !== null}>
        <TextField
          size="lg"
          placeholder={t("repositoryUrlPlaceholder")}
          value={form.url}
          onValueChange={(url) => change({ url })}
          onBlur={suggestName}
        />
      </Field>
      <AppNameField {...props} />
      <AdvancedOptions appImport={props.appImport} disabled={importing !== null} />
    </>
  );
}

/**
 * Both tabs show this field over the same form, so a name typed in one is there in the other.
 */
function AppNameField({ gitHubImport }: GitHubTabProps) {
  const { t } = useTranslator("home");
  const { form, change, importing, isNameTaken, isCheckingName } = gitHubImport;
  return (
    <Field
      label={t("appNameOptional")}
      disabled={importing !== null}
      error={isNameTaken && t("appNameExists")}
    >
      <TextField
        size="lg"
        placeholder={t("leaveEmptyForRepo")}
        value={form.name}
        onValueChange={(name) => change({ name })}
        trailing={isCheckingName && <Spinner />}
      />
    </Field>
  );
}
