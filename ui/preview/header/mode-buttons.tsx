/*
 * Lays out the preview's mode buttons in one row and moves those that don't fit into an overflow
 * menu. An invisible copy of all the buttons is measured, and its widths go with the row's own
 * width to `splitHeaderModes`, which decides what stays visible. The measurements are state, so a
 * change of size renders the row again with a new split. The pressed button is a CSS anchor, which
 * a separate highlight follows as it slides from one mode to the next.
 */
import { Ellipsis, type LucideIcon } from "lucide-react";
import { useCallback, useState } from "react";
import { Button, buttonLook } from "#ui/kit/button.tsx";
import { Count } from "#ui/kit/count.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useElementSize } from "#ui/kit/use-element-size.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { PreviewMode } from "../extensions.ts";
import { splitHeaderModes } from "./split-header-modes.ts";

/**
 * `mode` also serves as React key and as the `data-name` under which the button's width is stored,
 * so it must be unique in the row. A `count` of 0 shows no badge.
 */
interface ModeButton {
  mode: PreviewMode;
  label: string;
  Icon: LucideIcon;
  count: number;
}

interface ModeButtonsProps {
  buttons: readonly ModeButton[];
  mode: PreviewMode;
  /** No button is pressed while the panel is closed. */
  isOpen: boolean;
  onChoose(mode: PreviewMode): void;
}

/**
 * Must agree with the `gap-1` class of the row: the split is calculated with this number, while
 * the browser lays the buttons out by the class.
 */
const gap = 4;

/** One button for each mode; those that don't fit go into a menu. */
export function ModeButtons({ buttons, mode: current, isOpen, onChoose }: ModeButtonsProps) {
  const { t } = useTranslator("home");
  const [availableWidth, rowRef] = useElementSize("clientWidth");
  // Empty until the copy is mounted, so the first render has no widths to split by.
  const [widths, copyRef] = useChildWidths();
  const order = buttons.map(({ mode }) => mode);
  // Null when the current mode has no button in this row; then no highlight is rendered.
  const active = order.includes(current) ? current : null;
  // A width of 0 means not measured yet, and `Infinity` keeps that from being taken for a row
  // without room.
  const { visible } = splitHeaderModes({
    order,
    active,
    widths,
    availableWidth: availableWidth || Infinity,
    gap,
    overflowWidth: widths.overflow ?? 0,
  });
  const shown = visible.flatMap((mode) => buttons.filter((button) => button.mode === mode));
  // Compares by object identity, which works because `shown` holds the very objects of `buttons`.
  const hidden = buttons.filter((button) => !shown.includes(button));
  // The copy must look like the real buttons for its widths to hold, so change the variant and
  // size here together with those below.
  const copyLook = buttonLook({ variant: "ghost", size: "sm" });

  // The copy renders every button, so the width of one now in the menu is known when room returns.
  // Its wrapper has no size and clips, which keeps it out of the layout, while `w-max` lets the
  // children take their natural width. The overflow copy counts all buttons, since which ones end
  // up hidden depends on this very measurement.
  return (
    <div ref={rowRef} className="relative flex h-full min-w-0 flex-1 items-center gap-1">
      {shown.map((button) => (
        <Button
          key={button.mode}
          variant="ghost"
          size="sm"
          aria-label={button.label}
          aria-pressed={isOpen && button.mode === current}
          data-testid={`${button.mode}-mode-button`}
          className="aria-pressed:bg-transparent aria-pressed:[anchor-name:--active-mode]"
          // The second one would close the panel.
          onClick={onFirstClick(() => onChoose(button.mode))}
        >
          <ButtonContent {...button} />
        </Button>
      ))}
      {hidden.length > 0 && (
        <Menu
          trigger={
            <Button
              variant="ghost"
              size="sm"
              aria-label={t("preview.moreOptions")}
              data-testid="preview-mode-overflow-button"
              render={(props) => (
                <Tooltip text={t("preview.moreOptions")}>
                  <button {...props} />
                </Tooltip>
              )}
            >
              <ButtonContent Icon={Ellipsis} count={totalCount(hidden)} />
            </Button>
          }
        >
          {hidden.map(({ mode, label, Icon, count }) => (
            <MenuItem
              key={mode}
              icon={<Icon />}
              data-testid={`${mode}-mode-button`}
              onClick={() => onChoose(mode)}
            >
              <span className="flex items-center gap-1.5">
                {label}
                {count > 0 && <Count value={count} />}
              </span>
            </MenuItem>
          ))}
        </Menu>
      )}
      {isOpen && active && (
        <span className="pointer-events-none absolute inset-[anchor(inside)] rounded-2 bg-press transition-[inset] duration-slide ease-slide [position-anchor:--active-mode]" />
      )}
      <div aria-hidden className="invisible absolute size-0 overflow-hidden">
        <div ref={copyRef} className="flex w-max">
          {buttons.map((button) => (
            <span key={button.mode} data-name={button.mode} className={copyLook}>
              <ButtonContent {...button} />
            </span>
          ))}
          <span data-name="overflow" className={copyLook}>
            <ButtonContent Icon={Ellipsis} count={totalCount(buttons)} />
          </span>
        </div>
      </div>
    </div>
  );
}

/**
 * Shared by the real buttons and their measured copies, so that both hold the same content. The
 * overflow button passes no `label`.
 */
function ButtonContent({
  Icon,
  label,
  count,
}: Pick<ModeButton, "Icon" | "count"> & { label?: string }) {
  return (
    <>
      <Icon />
      {label}
      {count > 0 && <Count value={count} />}
    </>
  );
}

/**
 * On the overflow button it sums the hidden modes: counts of 2, 0 and 3 show as 5.
 */
const totalCount = (buttons: readonly ModeButton[]): number =>
  buttons.reduce((sum, { count }) => sum + count, 0);

/** The widths of an element's children by their `data-name`; they change with language and font. */
function useChildWidths() {
  const [widths, setWidths] = useState<Record<string, number>>({});
  // The empty dependency list keeps this ref stable. A new function on each render would make
  // React detach and attach it again, and the `update` in it sets state, which would render once
  // more.
  const ref = useCallback((parent: HTMLElement | null) => {
    if (!parent) return undefined;
    const update = () => {
      const children = [...parent.querySelectorAll<HTMLElement>("[data-name]")];
      setWidths(
        Object.fromEntries(children.map((child) => [child.dataset.name, child.offsetWidth])),
      );
    };
    // What the observer tells would show only in the second picture.
    update();
    // Watching the parent is enough to notice a wider label or badge, as its width follows that of
    // its children. The cleanup returned below ends this when the element goes away.
    const observer = new ResizeObserver(update);
    observer.observe(parent);
    return () => observer.disconnect();
  }, []);
  return [widths, ref] as const;
}
