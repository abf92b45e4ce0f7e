/**
 * An embedded view is a web page in a browser without windows. A surface in one of our windows
 * shows its pictures and sends it the user's input, over a socket of their own.
 */

/** Followed by the id of the view. */
export const viewSocketPath = "/.desktop/view/";

/** The bits of `modifiers`. */
export const modifierBits = { altKey: 1, ctrlKey: 2, metaKey: 4, shiftKey: 8 } as const;

/** In CSS pixels of the page. */
export interface ViewPoint {
  x: number;
  y: number;
}

interface ViewRect extends ViewPoint {
  width: number;
  height: number;
}

export interface ViewMouseInput extends ViewPoint {
  type: "mousePressed" | "mouseReleased" | "mouseMoved" | "mouseWheel";
  modifiers: number;
  button?: "none" | "left" | "middle" | "right" | "back" | "forward";
  buttons?: number;
  clickCount?: number;
  deltaX?: number;
  deltaY?: number;
}

export interface ViewKeyInput {
  type: "keyDown" | "rawKeyDown" | "keyUp";
  key: string;
  code: string;
  windowsVirtualKeyCode: number;
  modifiers: number;
  autoRepeat: boolean;
  text?: string;
  commands?: string[];
}

/** From a surface to the host. */
export type SurfaceMessage =
  | { type: "display"; isVisible: boolean; pixelRatio: number }
  /** Only from a surface that fills a window; a panel tells its bounds by a request. */
  | { type: "resize"; width: number; height: number }
  | { type: "frame-shown" }
  | { type: "mouse"; input: ViewMouseInput }
  | { type: "key"; input: ViewKeyInput }
  | { type: "text"; text: string }
  | { type: "composition"; text: string }
  | { type: "option-chosen"; index: number };

interface DropdownOption {
  label: string;
  disabled: boolean;
  hidden: boolean;
}

/** What the pictures do not carry. A page tells the host, which passes it on to the surface. */
export type ViewNotice =
  | { type: "title"; title: string }
  | { type: "cursor"; cursor: string }
  | { type: "copy"; text: string }
  | {
      type: "dropdown";
      /** In its frame. */
      rect: ViewRect;
      /** The last press as that frame saw it, which tells where in the view the frame is. */
      press?: ViewPoint;
      options: DropdownOption[];
      selectedIndex: number;
    };

/** An interactive element, by the number that the latest reading of its page gave it. */
export interface MappedElement {
  index: number;
  tag: string;
  text: string;
}

export interface ReadElement extends MappedElement {
  isInView: boolean;
  /** Names a field, without what it holds, or what can be pressed. */
  field: string;
}

/** A move is a key that neither presses nor writes, but may choose something else. */
export type Gesture = "click" | "choose" | "write" | "move" | "enter" | "press";

/** What the host can do in a view's page. An `index` of null stands for the whole document. */
export interface PageActions {
  afterQueuedTasks(): Promise<void>;
  clickSelector(selector: string): void;
  fillSelector(selector: string, value: string): void;
  /** Both include the frames and shadow trees that scripts of the page can reach. */
  mapElements(): {
    url: string;
    title: string;
    elements: ReadElement[];
    leftOut: string[];
  };
  readText(): { url: string; title: string; text: string; leftOut: string[] };
  removeBadges(): void;
  /** The page is no longer the answer to a form, which a reload would send again. */
  forgetForm(): void;
  /** Brings an element into view, and returns where a click reaches it, and which control in it that would press. */
  locate(index: number): { place: ViewPoint; control: string };
  /**
   * What a gesture on an element, or where the focus is, opens or could send; null for nothing. With `mayFill` that also holds for
   * what is written or chosen in a form that waits for its button. A click that only fills in such a form should reach
   * nothing but its field, by `clickField`: what lies around or over that may send something.
   * In a page that is the model's own, only what reaches another site counts. One that a guarded link has opened may
   * still have the link's token in its address.
   */
  describePress(
    index: number | null,
    how: { isOwn: boolean; gesture: Gesture; mayFill: boolean; isPressed?: boolean },
  ):
    | { page: string; element: string; fields: string[] }
    | { opens: string }
    | { fillsIn: "focus" | "choice" }
    | null;
  /** What the page says there, such as what an order holds and costs. */
  textAround(index: number | null): string;
  /** Returns whether it is a text, which has only got the focus. */
  clickField(index: number): boolean;
  input(index: number, text: string): void;
  scrollToPercent(index: number | null, percent: number): void;
  scrollByPage(index: number | null, direction: number): void;
  /** Returns the tag of the element that holds the text. */
  scrollToText(text: string): string | null;
  dropdownOptions(index: number): { text: string; value: string; selected: boolean }[];
  selectOption(index: number, wanted: string): { selected: string; value: string };
}
