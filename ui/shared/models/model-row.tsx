/*
 * Draws one model of a picker as a submenu trigger that does two jobs: the body of the row chooses
 * the model, and the chevron opens a popup with its effort levels. The row keeps no state; whether
 * it is current and which level it shows come from `actions` on each render. Both paths end in
 * `actions.choose`, from the row without a level and from the popup with one.
 */
import { Menu as BaseMenu } from "@base-ui/react/menu";
import { Check, ChevronRight } from "lucide-react";
import type { MouseEvent } from "react";
import { effortSettingsOf } from "#bridge/shared/model-effort.ts";
import { cn } from "#ui/kit/cn.ts";
import { menuHint, menuRow } from "#ui/kit/menu-look.tsx";
import {
  MenuLabel,
  MenuPopup,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
} from "#ui/kit/menu.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { effortLabel } from "./effort-label.ts";
import { ModelIcon } from "./provider-icon.tsx";
import type { ModelChoice, ModelOption } from "./use-model-choice.ts";

/** What every row of one picker shares. */
export interface RowActions extends Pick<ModelChoice, "isCurrent" | "effortOf"> {
  /**
   * Without `effortLevel` the caller decides the level; with it, the user picked that level in the
   * popup.
   */
  choose: (option: ModelOption, effortLevel?: string) => void;
}

/**
 * Once `displayName` and `actions` are taken out, the rest of the props is a plain `ModelOption`,
 * which the row hands back whole to `actions`.
 */
interface ModelRowProps extends ModelOption {
  displayName: string;
  actions: RowActions;
}

/**
 * The target is often the SVG inside the chevron, which is an `Element` but not an `HTMLElement`,
 * so the test looks upwards from any element.
 */
const isOnChevron = ({ target }: MouseEvent) =>
  target instanceof Element && target.closest("[data-effort-chevron]") !== null;

/** A click or Enter chooses the model; its chevron or the right arrow opens its effort levels. */
export function ModelRow({ displayName, actions, ...option }: ModelRowProps) {
  const { t } = useTranslator("home");
  const { model, catalogModel } = option;
  const isCurrent = actions.isCurrent(model);
  const effort = actions.effortOf(option);
  const { defaultEffortLevel, possibleEffortLevels } = effortSettingsOf(catalogModel);
  // A row that is not current has `false` in the second place, which `filter(Boolean)` drops
  // before the parts are joined into one spoken label.
  const label = [
    displayName,
    isCurrent && t("shared.models.selected"),
    t("shared.models.effort", { effort: effortLabel(effort) }),
    t("shared.models.pressEnterSelectPress"),
  ];

  const row = (
    <BaseMenu.SubmenuTrigger
      openOnHover={false}
      label={displayName}
      aria-label={label.filter(Boolean).join(". ")}
      data-model-provider={model.provider}
      data-model-name={model.name}
      className={cn(menuRow, "pr-0", isCurrent && "index-mark bg-accent-wash font-medium")}
      onMouseDown={(event) => {
        // Base UI would open the submenu on a press anywhere in the row, so its handler runs for
        // the chevron alone.
        if (!isOnChevron(event)) event.preventBaseUIHandler();
      }}
      onClick={(event) => {
        if (isOnChevron(event)) return;
        // The click needs the same guard as the press, or choosing a model could also open its
        // levels.
        event.preventBaseUIHandler();
        actions.choose(option);
      }}
    >
      <span className="flex text-2">
        <ModelIcon providerId={model.provider} apiName={catalogModel?.apiName} />
      </span>
      <span className="min-w-0 flex-1 py-1 pr-4">
        <span className="block truncate">{displayName}</span>
        {!catalogModel && model.name !== displayName && (
          <span className={cn("block truncate font-normal", menuHint)}>{model.name}</span>
        )}
      </span>
      {isCurrent && <Check className="text-accent" />}
      <span data-effort-level className={cn("font-normal", menuHint)}>
        {t(effortLabel(effort))}
      </span>
      <span
        data-effort-chevron
        className="-ml-1 grid w-slim place-items-center self-stretch rounded-2 text-3 icon-12 hover:bg-press hover:text-1"
      >
        <ChevronRight />
      </span>
    </BaseMenu.SubmenuTrigger>
  );

  // The tooltip wraps the trigger alone, and only where there is a description. In the popup,
  // picking a level passes this row's model along, so a row that is not current can be chosen with
  // its level in one step.
  return (
    <BaseMenu.SubmenuRoot>
      {catalogModel?.description ? (
        <Tooltip text={catalogModel.description} side="right">
          {row}
        </Tooltip>
      ) : (
        row
      )}
      <MenuPopup side="right" align="start" sideOffset={2} alignOffset={-5}>
        <MenuLabel>{t("shared.models.effort2")}</MenuLabel>
        <MenuSeparator />
        <MenuRadioGroup value={effort} onValueChange={(level) => actions.choose(option, level)}>
          {possibleEffortLevels.map((level) => (
            <MenuRadioItem key={level} value={level}>
              {t(effortLabel(level))}
              {level === defaultEffortLevel && (
                <span className={menuHint}> {t("shared.models.default")}</span>
              )}
            </MenuRadioItem>
          ))}
        </MenuRadioGroup>
      </MenuPopup>
    </BaseMenu.SubmenuRoot>
  );
}
