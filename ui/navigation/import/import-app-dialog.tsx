/*
 * Shows the import dialog with its three tabs, for a local folder, the user's GitHub repositories
 * and a repository address. Two hooks hold the forms and run the imports, one for folders and one
 * for GitHub, and both close the dialog through `onClose` when done. The state lives in this
 * component and not in the tabs, so switching tabs loses nothing. The footer's button submits the
 * form for a folder or an address, while the repository list has a button in each row instead.
 */
import { FolderOpen } from "lucide-react";
import { useId, useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { Status } from "#ui/kit/status.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#ui/kit/tabs.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { buildSettings } from "#ui/base/build-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ChosenFolder } from "../dialogs/chosen-folder.tsx";
import { AdvancedOptions } from "./advanced-options.tsx";
import { GitHubReposTab, GitHubUrlTab } from "./github-tabs.tsx";
import { type AppImport, useAppImport } from "./use-app-import.ts";
import { useGitHubImport } from "./use-github-import.ts";

interface ImportAppDialogProps {
  isOpen: boolean;
  onClose: () => void;
}

/**
 * These are also the values of the tabs below, so a new source needs a tab and a panel, and a
 * branch in `startImport`.
 */
type Source = "folder" | "repos" | "url";

const panel = "flex flex-col gap-4 pt-4";

/** Makes an app of a folder or a repository. What the user has filled in outlives the dialog's closing. */
export function ImportAppDialog({ isOpen, onClose }: ImportAppDialogProps) {
  const { t } = useTranslator("home");
  const appImport = useAppImport({ onImported: onClose });
  // The commands come from the folder form, because the advanced options write there in all three
  // tabs.
  const gitHubImport = useGitHubImport({ commands: appImport.commands, onImported: onClose });
  const [source, setSource] = useState<Source>("folder");

  // Remembers the last `isOpen` to notice an opening during render, before the old tab could be
  // painted. The first render sees no change, so a dialog that is mounted open skips the reset and
  // relies on the initial values.
  const [wasOpen, setWasOpen] = useState(isOpen);
  if (isOpen !== wasOpen) {
    // Must be set within the condition: it makes the next render compare equal, and without it the
    // component would render without end.
    setWasOpen(isOpen);
    if (isOpen) {
      // Each later opening starts at the folder tab with the GitHub options reset. The folder form
      // is left alone, which is how a chosen folder outlives closing.
      setSource("folder");
      gitHubImport.resetOptions();
    }
  }

  const { folder } = appImport.form;
  const { url } = gitHubImport.form;
  // Picking a folder does not count as importing, so Cancel stays available meanwhile.
  const isImporting = appImport.running === "import" || gitHubImport.importing !== null;
  // An address needs some text, and "  " does not count. A folder must be chosen, and its name
  // must not be known as taken. For the repository list the value has no effect, as the button
  // that reads it is not shown.
  const isComplete = source === "url" ? url.trim() !== "" : folder && !appImport.isNameTaken;
  // The submit button sits in the footer, outside the form element. This id ties the two together,
  // and `useId` keeps it unique on the page.
  const formId = useId();
  // Submitting does nothing in the repository tab, where a row has to say which repository is
  // meant.
  const startImport = () => {
    if (source === "url") gitHubImport.importRepo(url);
    else if (source === "folder" && folder) void appImport.importApp(folder);
  };
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && onClose()}
      title={t("importApp")}
      description={t("importAppDescription")}
      footer={
        <>
          <Button disabled={isImporting} onClick={onClose}>
            {t("common:cancel")}
          </Button>
          {source !== "repos" && (
            <Button
              type="submit"
              form={formId}
              variant="ink"
              disabled={!isComplete || !appImport.hasBothCommandsOrNone}
              busy={isImporting}
            >
              {isImporting ? t("common:importing") : t("import")}
            </Button>
          )}
        </>
      }
    >
      <Banner>
        {t(buildSettings.newIssueUrl ? "importExperimental" : "importExperimentalWithoutHelp")}
      </Banner>
      <p className="mt-2 text-small text-2">{t("importRunsCode")}</p>
      <form
        id={formId}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          startImport();
        }}
      >
        <Tabs value={source} onValueChange={setSource} className="mt-2">
          <TabList>
            <Tab value="folder">{t("localFolder")}</Tab>
            <Tab value="repos">{t("yourGithubRepos")}</Tab>
            <Tab value="url">{t("githubUrl")}</Tab>
          </TabList>
          <TabPanel value="folder" className={panel}>
            <FolderTab appImport={appImport} />
          </TabPanel>
          <TabPanel value="repos" className={panel}>
            <GitHubReposTab appImport={appImport} gitHubImport={gitHubImport} />
          </TabPanel>
          <TabPanel value="url" className={panel}>
            <GitHubUrlTab appImport={appImport} gitHubImport={gitHubImport} />
          </TabPanel>
        </Tabs>
      </form>
    </Dialog>
  );
}

/**
 * Shows a single button until a folder is chosen, then all that can be said about it. Ignored
 * files matter only when the app is copied, and a surrounding repository only when it stays in its
 * place, so ticking the copy box swaps one notice for the other.
 */
function FolderTab({ appImport }: { appImport: AppImport }) {
  const { t } = useTranslator("home");
  const { form, change, clear, running, isNameTaken, isCheckingName } = appImport;
  const { folder } = form;
  if (!folder) {
    return (
      <Button busy={running === "pick"} onClick={() => void appImport.pickFolder()}>
        {running !== "pick" && <FolderOpen />}
        {running === "pick" ? t("selectingFolder") : t("selectFolder")}
      </Button>
    );
  }
  // Locks the fields during the import, so that what is shown stays what was sent.
  const isImporting = running === "import";
  return (
    <>
      <ChosenFolder
        label={t("selectedFolder")}
        path={folder.path}
        clearLabel={t("clearSelection")}
        disabled={isImporting}
        onClear={clear}
      />
      <Checkbox
        label={t("copyToVelkrinStudioApps")}
        checked={form.isCopied}
        disabled={isImporting}
        onCheckedChange={(isCopied) => change({ isCopied })}
      />
      {form.isCopied && folder.ignored.length > 0 && <IgnoredFiles appImport={appImport} />}
      {!form.isCopied && folder.repositoryAround !== null && (
        <RepositoryAround
          folder={folder.repositoryAround}
          isImporting={isImporting}
          onChoose={(path) => void appImport.chooseFolder(path)}
        />
      )}
      <Field label={t("appName")} disabled={isImporting} error={isNameTaken && t("appNameExists")}>
        <TextField
          size="lg"
          placeholder={t("enterNewAppName")}
          value={form.name}
          onValueChange={(name) => change({ name })}
          trailing={isCheckingName && <Spinner />}
        />
      </Field>
      <AdvancedOptions appImport={appImport} disabled={isImporting} />
      {!folder.hasAiRules && (
        <Banner variant="warn" title={t("noAiRulesFound")}>
          {t("navigation.import.aiRulesMdLets")}
        </Banner>
      )}
      {isImporting && <Status variant="busy">{t("importingApp")}</Status>}
    </>
  );
}

/** A copy of a repository lacks these, and many an app does not run without them. */
function IgnoredFiles({ appImport: { form, change, running } }: { appImport: AppImport }) {
  const { t, format } = useTranslator("home");
  // The form stores what is unticked, not what is ticked. An empty list thus means that all
  // ignored files come along, which is the state after choosing a folder. Unticking ".env" adds it
  // to `leftOut`, and ticking it again removes it.
  const { leftOut, folder } = form;
  return (
    <fieldset>
      <legend className="mb-1 font-medium">{t("navigation.import.copyIgnored")}</legend>
      <ul className="max-h-xs overflow-y-auto rounded-2 border px-3 py-1">
        {folder?.ignored.map(({ path, bytes }) => (
          <li key={path} className="flex items-start justify-between gap-3 py-1">
            <Checkbox
              label={<span className="wrap-anywhere">{path}</span>}
              checked={!leftOut.includes(path)}
              disabled={running === "import"}
              onCheckedChange={(isCopied) =>
                change({
                  leftOut: isCopied
                    ? leftOut.filter((other) => other !== path)
                    : [...leftOut, path],
                })
              }
            />
            <span className="shrink-0 text-small text-3">{format.size(bytes)}</span>
          </li>
        ))}
      </ul>
    </fieldset>
  );
}

interface RepositoryAroundProps {
  folder: string;
  isImporting: boolean;
  onChoose: (folder: string) => void;
}

/**
 * Warns that the chosen folder is only a part of a repository, and offers the whole one. Accepting
 * reads that folder like a fresh choice, which also replaces the name and empties `leftOut`.
 */
function RepositoryAround({ folder, isImporting, onChoose }: RepositoryAroundProps) {
  const { t } = useTranslator("home");
  return (
    <Banner variant="warn" title={t("navigation.import.partOfRepository", { folder })}>
      {t("navigation.import.ownRepository")}
      <div className="mt-2">
        <Button size="sm" disabled={isImporting} onClick={() => onChoose(folder)}>
          {t("navigation.import.chooseRepository")}
        </Button>
      </div>
    </Banner>
  );
}
