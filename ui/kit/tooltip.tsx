import { Tooltip as BaseTooltip } from "@base-ui/react/tooltip";
import {
  cloneElement,
  type ReactElement,
  type ReactNode,
  useEffect,
  useId,
  useLayoutEffect,
  useSyncExternalStore,
} from "react";
import { usePopupLandmark } from "./popup-landmark.ts";
import { Shortcut } from "./shortcut.tsx";

interface Content {
  text: ReactNode;
  /** Such as "mod+shift+c". */
  shortcut?: string;
  side?: "top" | "right" | "bottom" | "left";
}

interface TooltipProps extends Content {
  /** The one element that the tooltip tells about. */
  children: ReactElement;
}

/** What the tooltips say, by the mark of the element that each tells about. */
const contents = new Map<string | undefined, Content>();

/**
 * A word about a control. It is never the only place of something that the user must know.
 * It only marks the control: a window has hundreds, but shows one tooltip at a time.
 */
export function Tooltip({ text, shortcut, side = "bottom", children }: TooltipProps) {
  const mark = useId();
  useLayoutEffect(() => {
    contents.set(mark, { text, shortcut, side });
    updateShown(mark);
  }, [mark, text, shortcut, side]);
  useLayoutEffect(
    () => () => {
      contents.delete(mark);
      updateShown(mark);
    },
    [mark],
  );
  return cloneElement(children, { "data-tooltip": mark } as object);
}

let shown: { isOpen: boolean; anchor: HTMLElement | null; content?: Content } = {
  isOpen: false,
  anchor: null,
};
const layers = new Set<() => void>();

/** Shows the tooltip of that element, or none. */
function show(anchor: HTMLElement | null): void {
  const content = contents.get(anchor?.dataset.tooltip);
  if (!content && !shown.isOpen) return;
  // A closed tooltip keeps its words and its place while it fades.
  shown = content ? { isOpen: true, anchor, content } : { ...shown, isOpen: false };
  for (const render of layers) render();
}

function updateShown(mark: string): void {
  if (shown.isOpen && shown.anchor?.dataset.tooltip === mark) show(shown.anchor);
}

function addLayer(render: () => void): () => void {
  layers.add(render);
  return () => void layers.delete(render);
}

/** Shows the tooltips of a window, at whose root it stands. */
export function TooltipLayer() {
  const landmark = usePopupLandmark("tooltip");
  const { isOpen, anchor, content } = useSyncExternalStore(addLayer, () => shown);
  useEffect(followAttention, []);
  return (
    <BaseTooltip.Root open={isOpen} onOpenChange={(remainsOpen) => remainsOpen || show(null)}>
      <BaseTooltip.Portal {...landmark}>
        <BaseTooltip.Positioner
          anchor={anchor}
          side={content?.side}
          sideOffset={6}
          collisionPadding={4}
        >
          <BaseTooltip.Popup
            data-tooltip-popup=""
            className="flex max-w-md items-center gap-2 rounded-2 bg-ink px-2 py-1 text-small wrap-anywhere text-on-ink shadow-menu transition-opacity data-ending-style:pointer-events-none data-ending-style:opacity-0 data-starting-style:opacity-0"
          >
            {content?.text}
            {content?.shortcut && (
              <Shortcut keys={content.shortcut} look="plain" className="opacity-72" />
            )}
          </BaseTooltip.Popup>
        </BaseTooltip.Positioner>
      </BaseTooltip.Portal>
    </BaseTooltip.Root>
  );
}

const openDelayMs = 500;
/** Long enough for the pointer to reach the tooltip itself. */
const closeDelayMs = 100;
/** From the closing of one tooltip. */
const neighbourMs = 300;

/** A tooltip can be pointed at, to be read enlarged, but gives way to whatever the user may want to press. */
function coversControl(tooltip: Element, x: number, y: number): boolean {
  const covered = document
    .elementsFromPoint(x, y)
    .find((element) => !tooltip.contains(element) && !element.contains(tooltip));
  return Boolean(covered?.closest("a, button, input, textarea, iframe, [tabindex='0']"));
}

/** Shows the tooltip of what the pointer rests on, or to which the user comes by the keyboard. */
function followAttention(): () => void {
  let pointedAt: HTMLElement | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastLeft = -Infinity;
  let lastKey = "";

  const pointAt = (element: HTMLElement | null) => {
    if (element === pointedAt) return;
    const left = pointedAt;
    pointedAt = element;
    clearTimeout(timer);
    if (!element) timer = setTimeout(() => leave(left), closeDelayMs);
    // Once one tooltip has shown, those of the neighbours need no waiting.
    else if (shown.isOpen || performance.now() - lastLeft < neighbourMs) show(element);
    else timer = setTimeout(() => show(element), openDelayMs);
  };
  const leave = (element: HTMLElement | null) => {
    // The keyboard may have moved on to another.
    if (!shown.isOpen || shown.anchor !== element) return;
    lastLeft = performance.now();
    show(null);
  };
  const markedAt = (target: EventTarget | null) =>
    target instanceof Element ? target.closest<HTMLElement>("[data-tooltip]") : null;
  const tooltipAt = (target: EventTarget | null) =>
    target instanceof Element ? target.closest("[data-tooltip-popup]") : null;
  const listeners = {
    pointermove: ({ target, clientX, clientY }: PointerEvent) => {
      const tooltip = tooltipAt(target);
      if (tooltip && coversControl(tooltip, clientX, clientY)) show(null);
    },
    pointerover: ({ target, pointerType }: PointerEvent) => {
      if (pointerType !== "touch") pointAt(tooltipAt(target) ? shown.anchor : markedAt(target));
    },
    pointerout: ({ relatedTarget }: PointerEvent) => {
      if (!relatedTarget) pointAt(null);
    },
    pointerdown: () => {
      lastKey = "";
      clearTimeout(timer);
      show(null);
    },
    keydown: ({ key }: KeyboardEvent) => {
      lastKey = key;
    },
    blur: ({ target }: FocusEvent) => {
      if (target === window) lastKey = "";
    },
    focusin: ({ target }: FocusEvent) => {
      // A press, a closing dialog and a window that comes back give the focus too, and a tooltip would
      // then cover the neighbours.
      if (lastKey === "Tab" || lastKey.startsWith("Arrow")) show(markedAt(target));
    },
    focusout: ({ target }: FocusEvent) => {
      if (shown.anchor === markedAt(target)) show(null);
    },
  };
  const entries = Object.entries(listeners) as [string, EventListener][];
  for (const [type, listener] of entries) addEventListener(type, listener, true);
  return () => {
    clearTimeout(timer);
    for (const [type, listener] of entries) removeEventListener(type, listener, true);
  };
}
