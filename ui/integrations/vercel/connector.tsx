/*
 * Lets the user name a new Vercel project or pick an existing one, and links it to the app through
 * a single mutation. The mode decides which fields are shown, which call the mutation makes, when
 * the form may be submitted and which texts the button uses. A typed name is checked for
 * availability after a pause, and the list of projects is fetched when the second mode is chosen.
 * After a link the app is refreshed, which lets the section around this form change to the
 * connected view.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import type { VercelProjectSummary } from "#bridge/contracts/vercel.ts";
import { suggestRepoName } from "#bridge/shared/app-names.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Choice } from "#ui/kit/choice.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Status } from "#ui/kit/status.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useApp } from "#ui/base/data/use-apps.ts";
import { useDebouncedValue } from "#ui/base/hooks/use-debounced-value.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { VercelFailure } from "./failure.tsx";
import { MissingVariables } from "./missing-variables.tsx";
import { VercelSyncPreviewBox } from "./sync-preview-box.tsx";

/**
 * How long a name must stay unchanged before it is looked up, so that typing does not send a
 * request for each letter.
 */
const typingPauseMs = 500;

/**
 * The keys double as the type of the mode state and as the values of the choice below, so a
 * further mode starts with an entry here. `as const` keeps the translation keys as literal types.
 */
const modeTexts = {
  create: {
    submit: "integrations.vercel.createProject",
    busy: "common:creating",
    done: "integrations.vercel.projectCreatedLinked",
  },
  existing: {
    submit: "integrations.vercel.connectToProject",
    busy: "common:connecting",
    done: "integrations.vercel.connectedToProject2",
  },
} as const;

/** Creates a Vercel project for the app, or links one that exists. */
export function VercelConnector({ app }: { app: AppDetails }) {
  const { t } = useTranslator("home");
  const { refreshApp } = useApp(app.id);
  const queryClient = useQueryClient();
  const [mode, setMode] = useState<keyof typeof modeTexts>("create");
  // Null means the field was never edited, and the suggested name is shown. A field the user has
  // emptied holds an empty string, which `??` keeps, so the suggestion does not jump back in while
  // they retype.
  const [typedName, setTypedName] = useState<string | null>(null);
  const [projectId, setProjectId] = useState<string | null>(null);
  const name = typedName ?? suggestRepoName(app.name);
  // The suggested name is not looked up until it is edited.
  const { data: availability, isFetching: isChecking } = useNameAvailability(typedName ?? "");
  // Just an explicit false blocks the form. While the check is pending, failed or not started,
  // `availability` is undefined and the name can be submitted; the create call then has the last
  // word.
  const isTaken = availability?.available === false;

  const link = useMutation({
    async mutationFn() {
      if (mode === "create") {
        const created = await ipcClient.vercel.createProject({ appId: app.id, name });
        // A sync warning does not fail the mutation: the project exists by then, so the warning
        // goes to a toast and the link still counts as a success.
        if (created?.syncWarning) showWarning(created.syncWarning);
      } else if (projectId) {
        // The check on `projectId` narrows its type for the call. The form is not submitted
        // without a choice, so this branch is not skipped silently in use.
        await ipcClient.vercel.connectExistingProject({ appId: app.id, projectId });
      }
    },
    async onSuccess() {
      // The mutation stays pending until this function has finished, so the button remains busy
      // while the app is reloaded.
      await refreshApp();
      // The project is linked before its first deployment, and may have been shown without it.
      const queryKey = queryKeys.vercel.deployments({ appId: app.id });
      await queryClient.invalidateQueries({ queryKey });
    },
  });
  // Fetched once the mode is `existing`. With a stale time of zero, going back to that mode
  // fetches again, so a project created on the website meanwhile can turn up in the list.
  const projects = useQuery({
    queryKey: queryKeys.vercel.projects,
    queryFn: () => ipcClient.vercel.listProjects(),
    enabled: mode === "existing",
    staleTime: 0,
  });
  // In create mode a name of blanks is refused, as it trims to nothing, and so is one known to be
  // taken. In the other mode a project must have been chosen.
  const canSubmit = mode === "create" ? name.trim() !== "" && !isTaken : projectId !== null;
  const texts = modeTexts[mode];

  return (
    <div className="flex flex-col gap-3">
      <form
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would reload the page.
          event.preventDefault();
          // Checked here as well as on the button, because Enter in the text field also submits
          // the form. The pending check prevents a second project from a repeated submit.
          if (canSubmit && !link.isPending) link.mutate();
        }}
      >
        <h3 className="font-medium">{t("integrations.vercel.setupProject")}</h3>
        <Choice<typeof mode>
          aria-label={t("integrations.vercel.setupProject")}
          className="self-start"
          disabled={link.isPending}
          value={mode}
          onValueChange={(next) => {
            setMode(next);
            // Clears the error or success of the former mode, which would otherwise stand under
            // the fields of the new one. The typed name and the chosen project are kept.
            link.reset();
          }}
          options={[
            { value: "create", label: t("integrations.vercel.createNewProject") },
            { value: "existing", label: t("integrations.vercel.connectExistingProject") },
          ]}
        />
        {mode === "create" ? (
          <>
            <Field
              label={t("integrations.vercel.projectName")}
              disabled={link.isPending}
              error={
                isTaken && (availability.error || t("integrations.vercel.projectNameNotAvailable"))
              }
              description={
                isChecking ? (
                  <Status variant="busy">{t("integrations.github.checkingAvailability")}</Status>
                ) : (
                  availability?.available && (
                    <Status variant="ok">{t("integrations.vercel.projectAvailable")}</Status>
                  )
                )
              }
            >
              <TextField size="lg" value={name} onValueChange={setTypedName} />
            </Field>
            {app.neonProjectId && <VercelSyncPreviewBox appId={app.id} />}
            <MissingVariables app={app} />
          </>
        ) : (
          <ProjectSelect
            projects={projects.data ?? []}
            isLoading={projects.isFetching}
            value={projectId}
            onValueChange={setProjectId}
          />
        )}
        <Button
          type="submit"
          variant="ink"
          className="self-start"
          busy={link.isPending}
          disabled={!canSubmit}
        >
          {t(link.isPending ? texts.busy : texts.submit)}
        </Button>
        {link.isSuccess && <Status variant="ok">{t(texts.done)}</Status>}
      </form>
      <VercelFailure error={link.error ?? projects.error} />
    </div>
  );
}

/**
 * The debounced value trails the typed one: after `sho` becomes `shop` the two differ, and the
 * query stays off until 500 ms pass without a change. As the key holds the current name, an answer
 * for `sho` is not shown for `shop`. With `gcTime` at zero an unused answer is dropped, so
 * returning to a name asks again.
 */
function useNameAvailability(name: string) {
  const isSettled = useDebouncedValue(name, typingPauseMs) === name;
  return useQuery({
    queryKey: queryKeys.vercel.availability({ name }),
    queryFn: () => ipcClient.vercel.isProjectAvailable({ name }),
    enabled: isSettled && name.trim() !== "",
    gcTime: 0,
  });
}

function ProjectSelect({
  projects,
  isLoading,
  ...props
}: {
  projects: VercelProjectSummary[];
  isLoading: boolean;
  value: string | null;
  onValueChange: (id: string) => void;
}) {
  const { t } = useTranslator("home");
  // Groups keep the order in which their teams first appear, so projects of teams A, B, A give A
  // with two options and B with one. Those without a team name share one group.
  const byTeam = Map.groupBy(projects, ({ teamName = "" }) => teamName);
  // The framework is added where it is known, as in `shop (nextjs)`; the value passed on is the
  // id, since names can repeat between teams.
  const groups = Array.from(byTeam, ([label, ofTeam]) => ({
    label,
    options: ofTeam.map(({ id, name, framework }) => ({
      value: id,
      label: framework ? `${name} (${framework})` : name,
    })),
  }));
  return (
    <Field label={t("integrations.vercel.selectProject")}>
      <Select
        {...props}
        size="lg"
        disabled={isLoading}
        placeholder={t(
          isLoading ? "integrations.vercel.loadingProjects" : "integrations.vercel.selectAProject",
        )}
        options={groups}
      />
    </Field>
  );
}
