/*
 * Lists the images of a blueprint and, while there is an editor, lets the user reword, remove and
 * add them. Changes go to the editor, which patches the window's copy and then calls the host; the
 * visuals themselves come in as a prop. The form for a new visual works differently: its texts
 * stand in newVisualAtom under the chat's id, so they outlive this component and the approval can
 * still pick them up. That entry also decides whether the form is open: noteNewVisual opens it
 * with a visual and closes it with null.
 */
import { useAtomValue } from "jotai";
import { Plus, Trash2 } from "lucide-react";
import { useEffect, useState } from "react";
import {
  type BlueprintVisual,
  type BlueprintVisualType,
  blueprintVisualTypeSchema,
} from "#bridge/contracts/app-blueprint.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import type { Hue } from "#ui/kit/hue.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Status } from "#ui/kit/status.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { type BlueprintEditor, type NewVisual, newVisualAtom } from "./edits.ts";
import { BlueprintFieldEditor, editorKeys } from "./field-editor.tsx";
import { ToolCardSection } from "../frame/card-texts.tsx";

/**
 * The badges of the rows and the options of the form both read from here. The Record type asks for
 * an entry for each BlueprintVisualType, so a type added to the contract does not compile until it
 * has a label and a hue.
 */
const visualTypes: Record<BlueprintVisualType, { label: Phrase; hue: Hue }> = {
  logo: { label: phrase("chat:transcript.cards.logo"), hue: "purple" },
  photo: { label: phrase("chat:transcript.cards.photo"), hue: "blue" },
  illustration: { label: phrase("chat:transcript.cards.illustration"), hue: "emerald" },
  icon: { label: phrase("chat:transcript.cards.icon"), hue: "amber" },
  background: { label: phrase("chat:transcript.cards.background"), hue: "sky" },
  other: { label: phrase("chat:transcript.cards.other"), hue: "slate" },
};

interface BlueprintVisualAssetsProps {
  visuals: readonly BlueprintVisual[];
  isPending: boolean;
  /** Absent once the blueprint is approved. */
  editor?: BlueprintEditor;
}

/** The images that the new app will need. */
export function BlueprintVisualAssets({ visuals, isPending, editor }: BlueprintVisualAssetsProps) {
  const { t } = useTranslator("chat");
  const newVisuals = useAtomValue(newVisualAtom);
  /** False for a form that comes back with the page, and must not take the focus. */
  const [hasOpened, setOpened] = useState(false);
  // The order matters: an empty list that is still pending shows as busy even when there is an
  // editor. Once nothing is pending, an empty list without an editor shows nothing, and with one
  // it keeps the section, so that a first visual can be added.
  if (visuals.length === 0 && isPending)
    return <Status variant="busy">{t("transcript.cards.planningVisuals")}</Status>;
  if (visuals.length === 0 && !editor) return null;

  const newVisual = editor && newVisuals.get(editor.chatId);
  const open = () => {
    editor?.noteNewVisual({ type: "other", description: "", prompt: "" });
    // Set in the same handler as the entry, so that the form already mounts with autoFocus, which
    // has its effect at mounting.
    setOpened(true);
  };
  // Hidden while a form is open, since another press would replace the begun texts with a blank
  // visual.
  const addButton = editor && !newVisual && (
    <Button
      variant="ghost"
      size="sm"
      aria-label={t("transcript.cards.addVisual")}
      className="-my-1 ml-auto"
      onClick={open}
    >
      <Plus />
      {t("common:add")}
    </Button>
  );
  return (
    <ToolCardSection
      label={
        <>
          {t("transcript.cards.visualAssetCount", { count: visuals.length })}
          {addButton}
        </>
      }
    >
      <ul className="divide-y">
        {visuals.map((visual) => (
          <BlueprintVisualRow key={visual.id} visual={visual} editor={editor} />
        ))}
      </ul>
      {editor && newVisual && (
        <AddVisualForm editor={editor} visual={newVisual} autoFocus={hasOpened} />
      )}
    </ToolCardSection>
  );
}

/**
 * The list keys its rows by the visual's id. When addVisual swaps the provisional id for the one
 * from the host, the row therefore mounts anew, and an open prompt or a field being edited in it
 * closes. The edits are not awaited here, as the editor reports their failures itself.
 */
function BlueprintVisualRow({
  visual,
  editor,
}: {
  visual: BlueprintVisual;
  editor?: BlueprintEditor;
}) {
  const { t } = useTranslator("chat");
  const [showsPrompt, setShowsPrompt] = useState(false);
  const { label, hue } = visualTypes[visual.type];
  return (
    <li className="group/row py-1">
      {/* In a narrow chat the description goes below its badge. */}
      <div className="flex flex-wrap items-start gap-x-1">
        <span className="flex h-slim w-thumb-sm shrink-0 items-center">
          <Badge hue={hue}>{t(label)}</Badge>
        </span>
        <div className="flex min-w-0 grow basis-xs items-start gap-1">
          <BlueprintFieldEditor
            name={t("transcript.cards.description")}
            value={visual.description}
            onEdit={editor && ((text) => void editor.editVisual(visual.id, "description", text))}
          />
          {editor && <RemoveButton onRemove={() => void editor.removeVisual(visual.id)} />}
          <IconButton
            size="sm"
            label={
              showsPrompt ? t("transcript.cards.hidePrompt") : t("transcript.cards.showPrompt")
            }
            onClick={() => setShowsPrompt(!showsPrompt)}
          >
            <Chevron open={showsPrompt} />
          </IconButton>
        </div>
      </div>
      {showsPrompt && (
        <div className="my-1 flex rounded-2 bg-sunken py-1 pr-1 pl-2.5">
          <BlueprintFieldEditor
            multiline
            mono
            name={t("transcript.cards.prompt2")}
            value={visual.prompt}
            onEdit={editor && ((text) => void editor.editVisual(visual.id, "prompt", text))}
          />
        </div>
      )}
    </li>
  );
}

/**
 * How long the question stands after a first press: a second press after 2 seconds removes the
 * visual, one after 4 seconds asks again.
 */
const confirmWithinMs = 3000;

/** Removes on a second press. It stays one button, so that it keeps the keyboard's focus. */
function RemoveButton({ onRemove }: { onRemove: () => void }) {
  const { t } = useTranslator("chat");
  const [isAsking, setAsking] = useState(false);
  useEffect(() => {
    if (!isAsking) return undefined;
    const timer = setTimeout(() => setAsking(false), confirmWithinMs);
    // Runs when the question ends or the row goes away, so that no timer is left to set the state
    // of a button that is gone.
    return () => clearTimeout(timer);
  }, [isAsking]);
  // Both branches return the same component in the same place and without a key, which is why
  // React keeps the element. A key on one of them, or an IconButton in its place, would mount a
  // new element and lose the focus between the two presses.
  return isAsking ? (
    <Button
      variant="danger"
      size="sm"
      aria-label={t("transcript.cards.confirmRemoveVisual")}
      onClick={onRemove}
    >
      {t("transcript.cards.confirm")}
    </Button>
  ) : (
    <Button
      variant="ghost"
      size="sm"
      aria-label={t("transcript.cards.removeVisual")}
      className="px-1 opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100"
      onClick={() => setAsking(true)}
    >
      <Trash2 />
    </Button>
  );
}

interface AddVisualFormProps {
  editor: BlueprintEditor;
  visual: NewVisual;
  autoFocus: boolean;
}

/**
 * Keeps no state of its own: a change is merged into the visual of this render and goes back to
 * the atom, and the fields show what the atom holds.
 */
function AddVisualForm({ editor, visual, autoFocus }: AddVisualFormProps) {
  const { t } = useTranslator("chat");
  const { type, description, prompt } = visual;
  const change = (changes: Partial<NewVisual>) => editor.noteNewVisual({ ...visual, ...changes });
  // Stricter than the approval, where addBegunVisual lets one text stand for both: here the
  // description "Team photo" without a prompt leaves the button disabled.
  const isComplete = description.trim() !== "" && prompt.trim() !== "";
  // Checked here too, since Ctrl or Cmd with Enter in the prompt does not go through the disabled
  // button. addBegunVisual reads the visual from the atom, closes the form and trims both texts
  // before it adds them.
  const add = () => isComplete && editor.addBegunVisual();
  // Drops the entry of the chat, so the texts are gone for the approval as well.
  const cancel = () => editor.noteNewVisual(null);
  return (
    <div className="flex flex-col gap-2 rounded-2 bg-sunken p-2">
      <div className="flex gap-2">
        <Select
          aria-label={t("transcript.cards.visualType")}
          className="w-xs shrink-0"
          value={type}
          onValueChange={(value) => change({ type: value })}
          options={blueprintVisualTypeSchema.options.map((value) => ({
            value,
            label: t(visualTypes[value].label),
          }))}
        />
        <TextField
          autoFocus={autoFocus}
          aria-label={t("transcript.cards.visualDescription")}
          placeholder={t("transcript.cards.description2")}
          className="flex-1"
          value={description}
          onValueChange={(text) => change({ description: text })}
        />
      </div>
      <TextArea
        mono
        aria-label={t("transcript.cards.imageGenerationPrompt")}
        placeholder={t("transcript.cards.imageGenerationPrompt2")}
        value={prompt}
        onChange={(event) => change({ prompt: event.target.value })}
        onKeyDown={editorKeys(true, add, cancel)}
      />
      <div className="flex justify-end gap-1">
        <Button variant="ghost" size="sm" onClick={cancel}>
          {t("common:cancel")}
        </Button>
        <Button size="sm" disabled={!isComplete} onClick={add}>
          {t("common:add")}
        </Button>
      </div>
    </div>
  );
}
