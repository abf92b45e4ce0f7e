import { FolderOpen, Plus, Sparkles } from "lucide-react";
import { useState } from "react";
import type { Skill } from "#bridge/contracts/skill.ts";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { useSkills } from "#ui/base/data/use-skills.ts";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { SlashCommand } from "../slash-command.tsx";
import { SkillEditorDialog } from "./skill-editor-dialog.tsx";
import { SkillRow } from "./skill-row.tsx";
import { useOpenSkillsFolder } from "./use-skill-actions.ts";

export function SkillsPage() {
  const { skills, isLoading, error, refetch } = useSkills();
  const openFolder = useOpenSkillsFolder();
  const [editor, setEditor] = useState<{ open: boolean; skill?: Skill }>({ open: false });
  const create = () => setEditor({ open: true });
  return (
    <Page>
      <PageHeader
        back={<GoBackButton fallbackTo="/library" />}
        eyebrow="Library"
        title="Skills"
        className="mb-2"
        actions={
          <>
            <Button onClick={() => openFolder.mutate()}>
              <FolderOpen />
              Open folder
            </Button>
            <Button variant="ink" onClick={create}>
              <Plus />
              New skill
            </Button>
          </>
        }
      />
      <p className="border-b border-line-2 pb-4 text-2">
        Saved, reusable instructions the agent can look up by name — type{" "}
        <SlashCommand name="skill-name" /> in a chat, or let the agent decide when one applies.
      </p>
      {isLoading && <p className="py-3 text-2">Loading…</p>}
      {error && (
        <LoadFailure
          title="Error loading skills"
          error={error}
          onRetry={refetch}
          className="my-3"
        />
      )}
      {!isLoading && !error && skills.length === 0 && (
        <EmptyState
          icon={<Sparkles />}
          title="No skills yet"
          action={
            <Button size="sm" onClick={create}>
              New skill
            </Button>
          }
        >
          Create one, or ask the agent to save one for you.
        </EmptyState>
      )}
      <ul aria-label="Skills">
        {skills.map((skill) => (
          <SkillRow
            key={skill.name}
            skill={skill}
            onEdit={() => setEditor({ open: true, skill })}
          />
        ))}
      </ul>
      <SkillEditorDialog {...editor} onOpenChange={(open) => setEditor({ ...editor, open })} />
    </Page>
  );
}
