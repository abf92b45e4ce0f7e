/*
 * Offers two ways to create a theme, with a generated prompt or by hand, and keeps a separate
 * draft for each in one atom. Typing and generated prompts go through change into that atom, and
 * the forms are drawn from it again. Saving sends the draft of the form whose button was pressed;
 * only success clears the atom and closes the dialog.
 */
import { PenLine, Sparkles } from "lucide-react";
import { useAtomValue, useStore } from "jotai";
import { useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#ui/kit/tabs.tsx";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { AiThemeGenerator } from "./ai-theme-generator.tsx";
import {
  type ThemeDraft,
  type ThemeFormProps,
  ThemeNameFields,
  ThemePromptField,
} from "./theme-fields.tsx";
import { useCreateCustomTheme } from "#ui/base/data/use-themes.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface CustomThemeDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onThemeCreated?: (id: number) => void;
}

const emptyDraft: ThemeDraft = { name: "", description: "", prompt: "" };
/**
 * Both ways may start from the same object because change copies a draft and never writes into it.
 */
const emptyDrafts = { ai: emptyDraft, manual: emptyDraft };
type Way = keyof typeof emptyDrafts;

/**
 * Undefined means that nothing has been begun, so each reader falls back to emptyDrafts.
 */
const draftsAtom = begunFieldAtom<typeof emptyDrafts>("theme");

/** Creates a custom theme. What was typed stays for the next opening until it is saved. */
export function CustomThemeDialog({ open, onOpenChange, onThemeCreated }: CustomThemeDialogProps) {
  const { t } = useTranslator("home");
  const [way, setWay] = useState<Way>("manual");
  const store = useStore();
  const drafts = useAtomValue(draftsAtom) ?? emptyDrafts;
  const change = (name: Way, changes: Partial<ThemeDraft>) => {
    // Reads the store at the time of the call instead of using the rendered drafts. A generated
    // prompt can arrive through the onChange of an older render; merged into that render's drafts,
    // it would undo whatever was typed while the model was working.
    const all = store.get(draftsAtom) ?? emptyDrafts;
    store.set(draftsAtom, { ...all, [name]: { ...all[name], ...changes } });
  };
  const creation = useCreateCustomTheme();

  const save = async ({ name, description, prompt }: ThemeDraft) => {
    try {
      // mutateAsync rejects on failure, which leads to the catch below: the drafts and the open
      // dialog then stay as they are for another try. A description of blanks is sent as
      // undefined, not as an empty text.
      const { id } = await creation.mutateAsync({
        name: name.trim(),
        description: description.trim() || undefined,
        prompt: prompt.trim(),
      });
      showSuccess(t("shared.themes.customThemeCreatedSuccessfully"));
      onThemeCreated?.(id);
      // Clears both drafts, including what was typed under the other tab.
      store.set(draftsAtom, undefined);
      // The tab is state of this component and not of the dialog's content, so it is set back by
      // hand for the next opening.
      setWay("manual");
      onOpenChange(false);
    } catch (error) {
      showError(
        t("shared.themes.creationFailed", {
          error: errorMessage(error) || t("shared.themes.unknownError"),
        }),
      );
    }
  };

  const formOf = (name: Way): ThemeFormProps => ({
    draft: drafts[name],
    // Binds the form to its own draft, so a prompt generated after a change of tab still lands
    // under "ai".
    onChange: (changes) => change(name, changes),
    onSave: () => void save(drafts[name]),
    isSaving: creation.isPending,
  });

  return (
    <Dialog
      size="lg"
      open={open}
      onOpenChange={onOpenChange}
      title={t("customTheme.title")}
      description={t("customTheme.description")}
    >
      <Tabs value={way} onValueChange={setWay}>
        <TabList className="mb-4">
          <Tab value="ai" icon={<Sparkles />}>
            {t("shared.themes.aiPoweredGenerator")}
          </Tab>
          <Tab value="manual" icon={<PenLine />}>
            {t("shared.themes.manualConfiguration")}
          </Tab>
        </TabList>
        {/* The generator keeps its uploads while the other tab is shown. */}
        <TabPanel value="ai" keepMounted>
          <AiThemeGenerator {...formOf("ai")} />
        </TabPanel>
        <TabPanel value="manual" className="flex flex-col gap-4">
          <ThemeNameFields {...formOf("manual")} placeholder={t("shared.themes.myCustomTheme")} />
          <ThemePromptField
            {...formOf("manual")}
            label={t("shared.themes.themePrompt")}
            placeholder={t("shared.themes.enterThemeSystemPrompt")}
          />
        </TabPanel>
      </Tabs>
    </Dialog>
  );
}
