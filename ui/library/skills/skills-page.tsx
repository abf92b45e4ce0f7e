/*
 * Lists the skills and owns the one editor that serves both new and existing ones. A row or a
 * create button sets the editor state, and the dialog then receives the matching skill from the
 * current list. Saving and deleting happen in the child components; their results come back
 * through the skills hook, not through callbacks to this page.
 */
import { FolderOpen, Plus, Sparkles } from "lucide-react";
import { useState } from "react";
import type { Skill } from "#bridge/contracts/skill.ts";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { useSkills } from "#ui/base/data/use-skills.ts";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SlashCommand } from "../slash-command.tsx";
import { SkillEditorDialog } from "./skill-editor-dialog.tsx";
import { SkillRow } from "./skill-row.tsx";
import { useOpenSkillsFolder } from "./use-skill-actions.ts";

export function SkillsPage() {
  const { t } = useTranslator("home");
  const { skills, isLoading, error, refetch } = useSkills();
  const openFolder = useOpenSkillsFolder();
  // No `skill` means the dialog creates one. Otherwise the name is used to look up the present
  // version in the list, and the stored object serves as a fallback when that name is gone, for
  // example after a rename or deletion. Without the fallback an open edit would turn into a create
  // form.
  const [editor, setEditor] = useState<{ open: boolean; skill?: Skill }>({ open: false });
  // Replaces the whole state, so a skill edited earlier does not linger in the form for a new one.
  const create = () => setEditor({ open: true });
  // As it is now: the agent may change it while the dialog is open.
  const edited = skills.find(({ name }) => name === editor.skill?.name) ?? editor.skill;
  // The empty state appears only once loading has ended without an error. Rows are keyed by name,
  // so names must be unique, and a renamed skill gets a fresh row. When the dialog closes, only
  // `open` changes: the skill stays in the state, so the dialog does not switch to its create
  // texts on the way out.
  return (
    <Page>
      <PageHeader
        back={<GoBackButton fallbackTo="/library" />}
        eyebrow={t("library.overview.library")}
        title={t("library.skills.skills")}
        className="mb-2"
        actions={
          <>
            <Button onClick={() => openFolder.mutate()}>
              <FolderOpen />
              {t("library.skills.openFolder")}
            </Button>
            <Button variant="ink" onClick={create}>
              <Plus />
              {t("library.skills.newSkill")}
            </Button>
          </>
        }
      />
      <p className="border-b border-line-2 pb-4 text-2">
        {richText(t("library.skills.whatSkillsAre"), {
          // Not translated: the form of a command.
          command: <SlashCommand name="skill-name" />,
        })}
      </p>
      {isLoading && <p className="py-3 text-2">{t("library.skills.loading")}</p>}
      {error && (
        <LoadFailure
          title={t("library.skills.errorLoadingSkills")}
          error={error}
          onRetry={refetch}
          className="my-3"
        />
      )}
      {!isLoading && !error && skills.length === 0 && (
        <EmptyState
          icon={<Sparkles />}
          title={t("library.skills.noSkillsYet")}
          action={
            <Button size="sm" onClick={create}>
              {t("library.skills.newSkill")}
            </Button>
          }
        >
          {t("library.skills.createOneOrAsk")}
        </EmptyState>
      )}
      <ul aria-label={t("library.skills.skills")}>
        {skills.map((skill) => (
          <SkillRow
            key={skill.name}
            skill={skill}
            onEdit={() => setEditor({ open: true, skill })}
          />
        ))}
      </ul>
      <SkillEditorDialog
        open={editor.open}
        skill={edited}
        onOpenChange={(open) => setEditor({ ...editor, open })}
      />
    </Page>
  );
}
