import { Check, ChevronsUpDown } from "lucide-react";
import { useState } from "react";
import { cn } from "#ui/kit/cn.ts";
import { CommandItem, CommandList } from "#ui/kit/command-list.tsx";
import { fieldFrame } from "#ui/kit/field-frame.ts";
import { Popover } from "#ui/kit/popover.tsx";

interface TargetAppSelectorProps {
  apps: readonly { id: number; name: string }[];
  selectedAppId: number | null;
  onSelect: (appId: number) => void;
  disabled?: boolean;
}

const containsSearch = (_id: string, search: string, [name = ""]: string[] = []) =>
  Number(search.trim() === "" || name.toLowerCase().includes(search.toLowerCase()));

/** Chooses one app from a list that can be searched. */
export function TargetAppSelector({
  apps,
  selectedAppId,
  onSelect,
  disabled,
}: TargetAppSelectorProps) {
  const [isOpen, setOpen] = useState(false);
  const selected = apps.find(({ id }) => id === selectedAppId);
  return (
    <Popover
      label="Target app"
      open={isOpen}
      onOpenChange={setOpen}
      className="w-(--anchor-width) p-0"
      trigger={
        <button
          type="button"
          role="combobox"
          aria-label="Select target app"
          aria-haspopup="listbox"
          disabled={disabled}
          className={fieldFrame({ size: "lg", edge: "quiet" })}
        >
          <span className={cn("flex-1 truncate text-left", !selected && "text-3")}>
            {selected?.name ?? "Select an app..."}
          </span>
          <ChevronsUpDown className="text-3" />
        </button>
      }
    >
      <CommandList
        label="Apps"
        placeholder="Search apps..."
        empty="No apps found."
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
