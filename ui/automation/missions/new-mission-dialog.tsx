/*
 * Collects the details of a new mission in a form dialog and creates it through an IPC call. The
 * outer component only supplies a key, so that a new key gives the inner one fresh state. The form
 * keeps raw text while the user types; trimming and splitting into entries happen when the values
 * are checked or sent. Approval gates are edited as one policy object, replaced as a whole on each
 * change.
 */
import { useAtomValue } from "jotai";
import { defaultHitlPolicy, type HitlPolicy } from "#bridge/contracts/mission.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Field } from "#ui/kit/field.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { OptionalLabel } from "../optional-label.tsx";
import { useAction } from "../use-action.ts";
import type { OpenState } from "../use-dialog-subject.ts";
import { useForm } from "#ui/shared/use-form.ts";
import { noProject, useProjects } from "../use-projects.ts";

/**
 * Context and deliverables are single strings here and become arrays only at launch. The project
 * is replaced by the dialog's projectId when the form is set up.
 */
const emptyMissionForm = {
  projectId: noProject,
  title: "",
  objective: "",
  context: "",
  deliverables: "",
  hitlPolicy: defaultHitlPolicy,
};

/**
 * Pairs a flag of the policy with its label. `as const` keeps the flags as literal types, so
 * `policy[flag]` type-checks. The labels are translated when the checkboxes render.
 */
const gates = [
  ["blockExternalCommunication", phrase("home:automation.missions.emailPublicMessages")],
  ["blockGitPush", phrase("home:automation.missions.gitPushes")],
  ["blockFinancialSpend", phrase("home:automation.missions.paidActions")],
  ["blockDestructiveFs", phrase("home:automation.missions.destructiveChanges")],
] as const;

/**
 * One entry per line, trimmed, with blank lines dropped: " a.md \n\nb.md" gives ["a.md", "b.md"],
 * and empty text gives an empty array. Trimming also removes a carriage return left by the split.
 */
const entriesOf = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

interface NewMissionDialogProps extends OpenState {
  /** Chosen at first. */
  projectId: number;
}

/**
 * When the key changes, React discards Content and mounts a new one, so its form is set up again
 * from the current projectId.
 */
export function NewMissionDialog(props: NewMissionDialogProps) {
  return <Content key={useOpenings(props.open)} {...props} />;
}

function Content({ projectId, ...dialog }: NewMissionDialogProps) {
  const { t } = useTranslator("home");
  // The initial values come from a function, and projectId comes after the spread so that it
  // overrides the default.
  const { form, change, forget } = useForm(() => ({ ...emptyMissionForm, projectId }), "mission");
  const projects = useProjects();
  const create = useAction(ipcClient.mission.createMission, {
    success: t("automation.missions.autonomousMissionCreated"),
    failure: t("automation.missions.failedCreateMission"),
  });

  // The selected chat is sent along as the mission's origin; null becomes undefined when no chat
  // is selected.
  const fromChatId = useAtomValue(selectedChatIdAtom) ?? undefined;
  // The same trimmed values decide whether the form can be submitted and are what gets sent, so a
  // title of spaces alone blocks the submit button.
  const named = { title: form.title.trim(), objective: form.objective.trim() };

  function launchMission(): void {
    // A falsy project id is sent as null, meaning no project. The two multi-line texts become
    // arrays of entries here.
    const mission = {
      projectId: form.projectId || null,
      ...named,
      context: entriesOf(form.context),
      deliverables: entriesOf(form.deliverables),
      hitlPolicy: form.hitlPolicy,
      fromChatId,
    };
    // The form is forgotten and the dialog closed only on success. After a failure both stay, so
    // the user can try again without retyping.
    create.mutate(mission, {
      onSuccess() {
        forget();
        dialog.onOpenChange(false);
      },
    });
  }

  // Only title and objective are required. The select offers the entry without a project first,
  // then the projects, whose label wording depends on whether their type is "chat".
  return (
    <FormDialog
      {...dialog}
      title={t("automation.missions.newAutonomousMission")}
      description={t("automation.missions.defineObjectiveSupportingContext")}
      submitLabel={t("automation.missions.launchMission")}
      canSubmit={named.title !== "" && named.objective !== ""}
      size="lg"
      isSaving={create.isPending}
      onSubmit={launchMission}
    >
      <Field
        label={t("automation.missions.projectContext")}
        description={t("automation.missions.workersReceiveProjectsFiles")}
      >
        <Select
          size="lg"
          value={form.projectId}
          onValueChange={(id) => change({ projectId: id })}
          options={[
            { value: noProject, label: t("automation.missions.defaultWorkspace") },
            ...projects.map(({ id, name, type }) => ({
              value: id,
              label:
                type === "chat"
                  ? t("automation.missions.docsProject", { name })
                  : t("automation.missions.codeProject", { name }),
            })),
          ]}
        />
      </Field>
      <Field label={t("automation.missions.missionTitle")}>
        <TextField
          autoFocus
          size="lg"
          placeholder={t("automation.missions.eGB2bLead")}
          value={form.title}
          onValueChange={(title) => change({ title })}
        />
      </Field>
      <Field label={t("automation.missions.objectiveStrategyScope")}>
        <TextArea
          rows={4}
          placeholder={t("automation.missions.detailWhatTeamShould")}
          value={form.objective}
          onChange={({ target }) => change({ objective: target.value })}
        />
      </Field>
      <Field
        label={<OptionalLabel>{t("automation.missions.supportingContextDocs")}</OptionalLabel>}
      >
        <TextArea
          placeholder={t("automation.missions.onePathUrlOr")}
          value={form.context}
          onChange={({ target }) => change({ context: target.value })}
        />
      </Field>
      <Field label={<OptionalLabel>{t("automation.missions.expectedDeliverables")}</OptionalLabel>}>
        <TextArea
          placeholder={t("automation.missions.oneExpectedOutcomePer")}
          value={form.deliverables}
          onChange={({ target }) => change({ deliverables: target.value })}
        />
      </Field>
      <ApprovalGates policy={form.hitlPolicy} onChange={(hitlPolicy) => change({ hitlPolicy })} />
    </FormDialog>
  );
}

/**
 * Holds no state: the switch and the checkboxes show the given policy and report each edit to the
 * form.
 */
function ApprovalGates({
  policy,
  onChange,
}: {
  policy: HitlPolicy;
  /**
   * Receives a complete new policy, not just the changed flag, because the form stores the object
   * as a whole.
   */
  onChange: (policy: HitlPolicy) => void;
}) {
  const { t } = useTranslator("home");
  // Switching the gates off hides the checkboxes but keeps their flags, since only `enabled`
  // changes in the copy. With blockGitPush checked, turning the switch off and on again shows it
  // still checked.
  return (
    <div className="flex flex-col gap-3">
      <Switch
        label={t("automation.missions.approvalGates")}
        description={t("automation.missions.workersPauseBeforeSensitive")}
        checked={policy.enabled}
        onCheckedChange={(enabled) => onChange({ ...policy, enabled })}
      />
      {policy.enabled && (
        <div className="grid grid-cols-2 gap-2">
          {gates.map(([flag, label]) => (
            <Checkbox
              key={flag}
              label={t(label)}
              checked={policy[flag]}
              onCheckedChange={(isChecked) => onChange({ ...policy, [flag]: isChecked })}
            />
          ))}
        </div>
      )}
    </div>
  );
}
