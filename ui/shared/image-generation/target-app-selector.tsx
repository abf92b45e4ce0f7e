/*
 * Shows the chosen app's name on a button, which opens a list with a search field. The selection
 * belongs to the caller and comes in as an id; only whether the list is open is kept here. Each
 * item has the id as its value, so that apps of the same name stay distinct, and passes its name
 * as a keyword for the search.
 */
import { Check, ChevronsUpDown } from "lucide-react";
import { useState } from "react";
import { anyCase } from "#bridge/shared/any-case.ts";
import { cn } from "#ui/kit/cn.ts";
import { CommandItem, CommandList } from "#ui/kit/command-list.tsx";
import { fieldFrame } from "#ui/kit/field-frame.ts";
import { Popover } from "#ui/kit/popover.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface TargetAppSelectorProps {
  apps: readonly { id: number; name: string }[];
  selectedAppId: number | null;
  onSelect: (appId: number) => void;
  disabled?: boolean;
}

/**
 * Scores 1 for a match and 0 for none. It ignores the id, so typing a number does not find an app
 * by it: "ho" matches an app 7 called "Shop", while "7" does not. A blank search matches every
 * app.
 */
const containsSearch = (_id: string, search: string, [name = ""]: string[] = []) =>
  Number(search.trim() === "" || anyCase(name).includes(anyCase(search)));

/** Chooses one app from a list that can be searched. */
export function TargetAppSelector({
  apps,
  selectedAppId,
  onSelect,
  disabled,
}: TargetAppSelectorProps) {
  const { t } = useTranslator("home");
  const [isOpen, setOpen] = useState(false);
  // Undefined for null and for an id that is not in the list. The button then shows its
  // placeholder text in a weaker colour.
  const selected = apps.find(({ id }) => id === selectedAppId);
  // Items that are not selected keep an invisible check mark, so that all the names line up.
  return (
    <Popover
      label={t("shared.imageGeneration.targetApp")}
      open={isOpen}
      onOpenChange={setOpen}
      className="w-(--anchor-width) p-0"
      trigger={
        <button
          type="button"
          role="combobox"
          aria-label={t("shared.imageGeneration.selectTargetApp")}
          aria-haspopup="listbox"
          disabled={disabled}
          className={fieldFrame({ size: "lg", edge: "quiet" })}
        >
          <span className={cn("flex-1 truncate text-left", !selected && "text-3")}>
            {selected?.name ?? t("shared.imageGeneration.selectApp")}
          </span>
          <ChevronsUpDown className="text-3" />
        </button>
      }
    >
      <CommandList
        label={t("shared.imageGeneration.apps")}
        placeholder={t("shared.imageGeneration.searchApps")}
        empty={t("shared.imageGeneration.noAppsFound")}
        score={containsSearch}
        className="max-h-sm"
      >
        {apps.map(({ id, name }) => (
          <CommandItem
            key={id}
            value={String(id)}
            keywords={[name]}
            icon={<Check className={id === selectedAppId ? "text-accent" : "invisible"} />}
            onSelect={() => {
              // Called for the app that is already selected too. The list does not close by itself
              // on a choice, hence the next line.
              onSelect(id);
              setOpen(false);
            }}
          >
            {name}
          </CommandItem>
        ))}
      </CommandList>
    </Popover>
  );
}
