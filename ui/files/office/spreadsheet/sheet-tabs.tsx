import { Plus, X } from "lucide-react";
import { useRef, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { addSheet, deleteSheet, moveSheet, renameSheet } from "./commands.ts";
import type { SessionProps } from "./session.ts";

export function SheetTabs({ session }: SessionProps) {
  const { workbook } = session;
  const [renamedId, setRenamedId] = useState<string>();
  const draggedIndex = useRef(-1);
  return (
    <div className="flex min-w-0 items-center gap-0.5 overflow-x-auto">
      {workbook.map(({ id, name }, index) =>
        id === renamedId ? (
          <TextField
            key={id}
            autoFocus
            aria-label="Sheet name"
            className="h-slim w-xs shrink-0"
            defaultValue={name}
            onFocus={({ currentTarget }) => currentTarget.select()}
            onBlur={({ currentTarget }) => {
              renameSheet(session, index, currentTarget.value);
              setRenamedId(undefined);
            }}
            onKeyDown={({ key, currentTarget }) => {
              if (key === "Escape") currentTarget.value = name;
              if (key === "Escape" || key === "Enter") session.focusGrid();
            }}
          />
        ) : (
          <div
            key={id}
            draggable
            className="group flex shrink-0 items-center"
            onDragStart={() => (draggedIndex.current = index)}
            onDragEnd={() => (draggedIndex.current = -1)}
            onDragOver={(event) => event.preventDefault()}
            onDrop={() => moveSheet(session, draggedIndex.current, index)}
          >
            <Button
              size="sm"
              variant="ghost"
              aria-pressed={id === session.sheet.id}
              onClick={() => session.set({ activeIndex: index })}
              onDoubleClick={() => setRenamedId(id)}
            >
              {name}
            </Button>
            {workbook.length > 1 && (
              <IconButton
                size="xs"
                label={`Delete ${name}`}
                className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
                onClick={() => deleteSheet(session, index)}
              >
                <X />
              </IconButton>
            )}
          </div>
        ),
      )}
      <IconButton size="sm" label="Add sheet" onClick={() => addSheet(session)}>
        <Plus />
      </IconButton>
    </div>
  );
}
