/*
 * Draws the frames of the selection, of the active cell and of a running fill, along with the edit
 * field and the options menu of a cell. Positions come from the session's ranges and the column
 * edges through boxOf, so a change in session state moves them. The frames let the pointer through
 * to the cells below; only the fill handle takes presses, and its drag sets the fillTarget that
 * the dashed frame shows.
 */
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { cn } from "#ui/kit/cn.ts";
import { rangeBetween } from "#bridge/shared/office/formula/addresses.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { chooseOption } from "./commands.ts";
import { EditField } from "./edit-field.tsx";
import { optionColor } from "./grid-cell.tsx";
import { type Box, boxOf } from "./grid-layout.ts";
import { pressFillHandle } from "./pointer.ts";
import type { SessionProps } from "./session.ts";

/** What floats over the cells. It stays mounted when its cell scrolls out of view. */
export function GridOverlays({ session, edges }: SessionProps & { edges: number[] }) {
  const { t } = useTranslator("home");
  // Without an edit the field is only transparent, not removed: a key that the grid does not
  // handle types into it. It is hidden too while a formula picks references on another sheet.
  const { edit, fillTarget, popup } = session.state;
  // A range of one cell. The field takes only its width as a minimum, so longer text can widen it.
  const cellBox = boxOf(rangeBetween(session.position, session.position), edges);
  return (
    <>
      <div
        className="pointer-events-none absolute border border-accent"
        style={boxOf(session.range, edges)}
      >
        {!edit && (
          <div
            data-testid="fill-handle"
            className="pointer-events-auto absolute -right-1 -bottom-1 size-2 cursor-crosshair border border-paper bg-accent"
            onMouseDown={(event) => pressFillHandle(session, event)}
          />
        )}
      </div>
      <div className="pointer-events-none absolute border border-accent" style={cellBox} />
      {fillTarget && (
        <div
          className="pointer-events-none absolute border border-dashed border-accent"
          style={boxOf(fillTarget, edges)}
        />
      )}
      <EditField
        session={session}
        field="cell"
        aria-label={t("files.office.cell")}
        ref={session.attachField}
        className={cn(
          "absolute field-sizing-content",
          (!edit || session.isPickingElsewhere) && "pointer-events-none opacity-0",
        )}
        style={{ left: cellBox.left, top: cellBox.top, minWidth: cellBox.width }}
      />
      {popup === "dropdown" && <CellDropdown session={session} box={cellBox} />}
    </>
  );
}

function CellDropdown({ session, box }: SessionProps & { box: Box }) {
  const { t } = useTranslator("home");
  const choose = (text: string) => chooseOption(session, text);
  // The menu is rendered as open, so clearing popup is what removes it. Until then handleGridKey
  // ignores keys.
  function close() {
    session.focusGrid();
    session.set({ popup: null });
  }
  return (
    <Menu
      open
      onOpenChange={(open) => open || close()}
      trigger={
        <button
          aria-label={t("files.office.options")}
          tabIndex={-1}
          className="absolute"
          style={box}
        />
      }
    >
      <MenuItem onClick={() => choose("")}>{t("files.office.clear")}</MenuItem>
      <MenuSeparator />
      {session.cell.style?.options?.map((option, index) => (
        <MenuItem
          key={index}
          icon={<span className="size-2 rounded-full" style={{ background: optionColor(index) }} />}
          onClick={() => choose(option)}
        >
          {option}
        </MenuItem>
      ))}
    </Menu>
  );
}
