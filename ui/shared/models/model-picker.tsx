/*
 * Shows the current model and effort on a button and opens a menu of cloud and local models to
 * change them. The choice hook supplies the current selection and writes the new one, and the
 * picker wraps its select function so that choosing also closes the menu. The local model lists
 * live here and are passed down, and each opening asks both servers again.
 */
import { ChevronDown, HardDrive } from "lucide-react";
import { localModelName } from "#bridge/shared/models/local-model-name.ts";
import { Button, type ButtonProps } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Menu, MenuSeparator, SubMenu } from "#ui/kit/menu.tsx";
import { useChatState } from "#ui/base/hooks/use-chat-state.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { effortLabel } from "./effort-label.ts";
import { CloudModelMenus, LocalModelMenu } from "./model-menus.tsx";
import type { RowActions } from "./model-row.tsx";
import { useLmStudioModels, useOllamaModels } from "./use-local-models.ts";
import { type ModelSettingKey, useModelChoice } from "./use-model-choice.ts";

interface ModelPickerProps extends Pick<ButtonProps, "id" | "variant" | "size" | "className"> {
  settingKey?: ModelSettingKey;
  /** The chat whose composer holds the picker. */
  chatId?: number | null;
}

/** Chooses the provider, model and effort of the next turns. Styled for a toolbar by default. */
export function ModelPicker({
  settingKey = "selectedModel",
  chatId = null,
  className,
  ...button
}: ModelPickerProps) {
  const { t } = useTranslator("home");
  const [open, setOpen] = useChatState(chatId, () => false);
  const choice = useModelChoice(settingKey, chatId);
  const ollama = useOllamaModels();
  const lmStudio = useLmStudioModels();
  // Nothing is drawn until the settings are there. This return has to stay below the hooks, which
  // must run in the same order on every render.
  if (!choice.hasSettings) return null;

  const { current } = choice;
  // A model without a catalog entry, such as a local one whose list has not been loaded, gets a
  // name derived from its selection.
  const displayName = choice.currentCatalogModel?.displayName ?? localModelName(current);
  // Gives, for example, "GPT 5 (High)"; the tooltip repeats it because the button may cut it
  // short.
  const text = `${displayName} (${t(effortLabel(current.effortLevel))})`;

  // The rows receive everything the choice hook offers, plus a choose function.
  const actions: RowActions = {
    ...choice,
    choose(option, effortLevel) {
      // The menu closes at once and does not wait for the write to finish.
      setOpen(false);
      // A failed write has been shown to the user.
      choice.selectModel(option, effortLevel).catch(console.error);
    },
  };
  const onOpenChange = (next: boolean) => {
    setOpen(next);
    // Closing ends here, so only an opening is counted and reloads the lists.
    if (!next) return;
    getTelemetry().capture("model-picker:open");
    // The two loads run side by side and are not awaited, so a slow server does not hold up the
    // menu or the other list.
    void ollama.loadModels();
    void lmStudio.loadModels();
  };

  return (
    <Menu
      open={open}
      onOpenChange={onOpenChange}
      trigger={
        <Button
          variant="ghost"
          size="sm"
          data-testid="model-picker"
          title={text}
          disabled={choice.isChatLoading}
          className={cn("max-w-sm min-w-0 shrink font-normal", className)}
          {...button}
        >
          <span className="truncate">
            {displayName === "Auto" && (
              <span className="text-3 in-data-popup-open:text-2 in-[button:hover]:text-2">
                {t("shared.models.model")}
              </span>
            )}
            {text}
          </span>
          <ChevronDown className="shrink-0 icon-12" />
        </Button>
      }
    >
      <CloudModelMenus actions={actions} />
      <MenuSeparator />
      <SubMenu label={t("shared.models.localModels")} icon={<HardDrive className="icon-16" />}>
        <LocalModelMenu provider="ollama" list={ollama} actions={actions} />
        <LocalModelMenu provider="lmstudio" list={lmStudio} actions={actions} />
      </SubMenu>
    </Menu>
  );
}
