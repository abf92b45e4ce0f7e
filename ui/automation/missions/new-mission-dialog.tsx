import { useState } from "react";
import { defaultHitlPolicy, type HitlPolicy } from "#bridge/contracts/mission.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Field } from "#ui/kit/field.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { OptionalLabel } from "../optional-label.tsx";
import { useAction } from "../use-action.ts";
import { noProject, useProjects } from "../use-projects.ts";

const emptyMissionForm = {
  projectId: noProject,
  title: "",
  objective: "",
  context: "",
  deliverables: "",
  hitlPolicy: defaultHitlPolicy,
};

const gates = [
  ["blockExternalCommunication", "Email & public messages"],
  ["blockGitPush", "Git pushes"],
  ["blockFinancialSpend", "Paid actions"],
  ["blockDestructiveFs", "Destructive changes"],
] as const;

const entriesOf = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

/** A cancelled form comes back as it was left. */
export function useMissionForm() {
  const [open, setOpen] = useState(false);
  const [form, setForm] = useState(emptyMissionForm);
  const change = (fields: Partial<typeof form>) => setForm((last) => ({ ...last, ...fields }));
  const openFor = (projectId: number) => {
    change({ projectId });
    setOpen(true);
  };
  return { open, setOpen, openFor, form, change };
}

export function NewMissionDialog({ state }: { state: ReturnType<typeof useMissionForm> }) {
  const { open, setOpen, form, change } = state;
  const projects = useProjects();
  const create = useAction(ipcClient.mission.createMission, {
    success: "Autonomous mission created",
    failure: "Failed to create mission",
  });

  const named = { title: form.title.trim(), objective: form.objective.trim() };

  function launchMission(): void {
    const mission = {
      projectId: form.projectId || null,
      ...named,
      context: entriesOf(form.context),
      deliverables: entriesOf(form.deliverables),
      hitlPolicy: form.hitlPolicy,
    };
    create.mutate(mission, {
      onSuccess() {
        setOpen(false);
        change(emptyMissionForm);
      },
    });
  }

  return (
    <FormDialog
      open={open}
      onOpenChange={setOpen}
      title="New Autonomous Mission"
      description="Define the objective and supporting context. The Lead Strategist will plan phases, stage specialized coworker bots, and log state to consensus.md."
      submitLabel="Launch Mission"
      canSubmit={named.title !== "" && named.objective !== ""}
      size="lg"
      isSaving={create.isPending}
      onSubmit={launchMission}
    >
      <Field
        label="Project context"
        description="Workers receive this project’s files and can use paths below as supporting context."
      >
        <Select
          size="lg"
          value={form.projectId}
          onValueChange={(projectId) => change({ projectId })}
          options={[
            { value: noProject, label: "Default workspace" },
            ...projects.map(({ id, name, type }) => ({
              value: id,
              label: `${name} (${type === "chat" ? "docs" : "code"})`,
            })),
          ]}
        />
      </Field>
      <Field label="Mission Title">
        <TextField
          autoFocus
          size="lg"
          placeholder="e.g. B2B Lead Generation & Outreach, Onboarding UX Overhaul"
          value={form.title}
          onValueChange={(title) => change({ title })}
        />
      </Field>
      <Field label="Objective & Strategy Scope">
        <TextArea
          rows={4}
          placeholder="Detail what the team should achieve, required methodologies, and quality criteria…"
          value={form.objective}
          onChange={({ target }) => change({ objective: target.value })}
        />
      </Field>
      <Field label={<OptionalLabel>Supporting Context & Docs</OptionalLabel>}>
        <TextArea
          placeholder={"One path, URL, or note per line\ne.g. docs/market-analysis.md"}
          value={form.context}
          onChange={({ target }) => change({ context: target.value })}
        />
      </Field>
      <Field label={<OptionalLabel>Expected Deliverables</OptionalLabel>}>
        <TextArea
          placeholder={"One expected outcome per line\ne.g. 50 verified leads"}
          value={form.deliverables}
          onChange={({ target }) => change({ deliverables: target.value })}
        />
      </Field>
      <ApprovalGates policy={form.hitlPolicy} onChange={(hitlPolicy) => change({ hitlPolicy })} />
    </FormDialog>
  );
}

function ApprovalGates({
  policy,
  onChange,
}: {
  policy: HitlPolicy;
  onChange: (policy: HitlPolicy) => void;
}) {
  return (
    <div className="flex flex-col gap-3">
      <Switch
        label="Approval gates"
        description="Workers pause before sensitive actions and notify connected mobile clients."
        checked={policy.enabled}
        onCheckedChange={(enabled) => onChange({ ...policy, enabled })}
      />
      {policy.enabled && (
        <div className="grid grid-cols-2 gap-2">
          {gates.map(([flag, label]) => (
            <Checkbox
              key={flag}
              label={label}
              checked={policy[flag]}
              onCheckedChange={(isChecked) => onChange({ ...policy, [flag]: isChecked })}
            />
          ))}
        </div>
      )}
    </div>
  );
}
