/*
 * Renders the row of tabs below which a workbook's sheets are switched, renamed, moved, added and
 * deleted. The workbook itself stays in the session: each action goes through a command or a call
 * on the session, and the component keeps just which tab is being renamed and which is being
 * dragged. While a sheet is renamed, a text field takes the place of its tab.
 */
import { Plus, X } from "lucide-react";
import { useRef, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { addSheet, deleteSheet, moveSheet, renameSheet } from "./commands.ts";
import { keepPicking } from "./pointer.ts";
import type { SessionProps } from "./session.ts";

export function SheetTabs({ session }: SessionProps) {
  const { t } = useTranslator("home");
  const { workbook } = session;
  // Holds the id and not the index, so the field stays with its sheet if the order changes
  // meanwhile.
  const [renamedId, setRenamedId] = useState<string>();
  // A ref, as a drag has nothing to draw anew here. The browser fires drop before dragend, so the
  // index is still there when the drop reads it.
  const draggedIndex = useRef(-1);
  return (
    <div className="flex min-w-0 items-center gap-0.5 overflow-x-auto">
      {workbook.map(({ id, name }, index) =>
        id === renamedId ? (
          <TextField
            key={id}
            autoFocus
            aria-label={t("files.office.sheetName")}
            className="h-slim w-xs shrink-0"
            defaultValue={name}
            selectText
            onBlur={({ currentTarget }) => {
              // The name is taken over here alone; the keys below just lead to this blur.
              renameSheet(session, index, currentTarget.value);
              setRenamedId(undefined);
            }}
            onKeyDown={(event) => {
              // Escape writes the old name back first, so the blur that follows hands over an
              // unchanged name.
              if (event.key === "Escape") event.currentTarget.value = name;
              else if (event.key !== "Enter") return;
              // Else the line break would go into the cell.
              event.preventDefault();
              // Taking the focus away from the field is what ends the renaming.
              session.focusGrid();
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
              onMouseDown={(event) => keepPicking(session) && event.preventDefault()}
              onClick={() => session.set({ activeIndex: index })}
              onDoubleClick={() => setRenamedId(id)}
            >
              {name}
            </Button>
            {workbook.length > 1 && (
              <IconButton
                size="xs"
                label={t("files.office.delete2", { name })}
                className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
                onClick={() => deleteSheet(session, index)}
              >
                <X />
              </IconButton>
            )}
          </div>
        ),
      )}
      <IconButton size="sm" label={t("files.office.addSheet")} onClick={() => addSheet(session)}>
        <Plus />
      </IconButton>
    </div>
  );
}
