import { hashText } from "#bridge/shared/chat-turns/streaming-patch.ts";
import type { TypedField, TypedPage } from "#bridge/shared/preview-page/messages.ts";
import { overlayClass, whenParsed } from "../dom.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { followPlace, placeToTell, scrollBack } from "./scroll-back.ts";

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;
type TypedFields = Pick<TypedPage, "fields" | "look">;

const buttons = "[type=submit], [type=button], [type=reset], [type=image]";
const fields = `textarea, select:not([multiple]), input:not([type=password], [type=file], [type=hidden], ${buttons})`;

const isTick = (field: Field): field is HTMLInputElement =>
  field instanceof HTMLInputElement && /^(?:checkbox|radio)$/.test(field.type);

/** Without what is typed or chosen in a field that stands inside of the label. */
function textOfLabel(node: Node): string {
  if (node instanceof HTMLTextAreaElement || node instanceof HTMLSelectElement) return "";
  return node instanceof Text ? node.data : Array.from(node.childNodes, textOfLabel).join("");
}

/** React counts with letters, too, in the ids that it makes: `_r_9_` comes before `_r_a_`. */
const numbers = /(?<=\b_r_|:r)[\da-v]+(?=[_:])|\d+/g;

/**
 * Empty where nothing tells what the field is for. The numbers in a name may count rows, which can have
 * moved, or all fields of the page. A tick stands for the value beside it.
 */
function nameOf(field: Field): string {
  const names = ["id", "name", "placeholder", "aria-label"].map((name) => field.getAttribute(name));
  const labels = [...(field.labels ?? [])].map((label) => textOfLabel(label).trim());
  if (![...names, ...labels].some(Boolean)) return "";
  const unnumbered = names.map((name) => name?.replace(numbers, "#"));
  return JSON.stringify([field.type, ...unnumbered, ...labels, isTick(field) && field.value]);
}

/** The values of options may count them, too. One without a value, such as "Please choose", stands for nothing. */
const textOfOption = (option: HTMLOptionElement | undefined) =>
  (option?.value && option.text) ?? "";

const readField = (field: Field) =>
  field instanceof HTMLSelectElement
    ? textOfOption(field.selectedOptions[0])
    : isTick(field)
      ? field.checked
      : field.value;

/**
 * By when the user was there last. The last one that he has changed comes last: an app may empty some when he changes
 * another.
 */
const typed = new Map<Field, number>();
/** A label no longer belongs to a field that is out of the page. */
const typedNames = new WeakMap<Field, string>();

function noteTyped(field: Field, at: number): void {
  typed.delete(field);
  typed.set(field, at);
  typedNames.set(field, nameOf(field));
}

/** An app that saves by itself may wait until the user pauses. */
const saveMs = 3_000;

/**
 * To be called when the app saves something; `text` is that, if it is known. What it has saved is no draft: typed in
 * again, it would replace what new code has made of it, or what came from another window.
 */
export function noteSaving(text?: string): void {
  for (const [field, at] of typed) {
    // Numbers, dates and ticks may be saved in another form.
    const words = isTick(field) ? undefined : /\p{L}[^"\\\n]*/u.exec(field.value)?.[0].trimEnd();
    const isSaved = text && words ? text.includes(words) : performance.now() - at < saveMs;
    if (isSaved) typed.delete(field);
  }
}

/** Whether the user is writing something, or has done so, which a page without our panel would lose. */
export const hasDraft = (): boolean =>
  [...typed.keys(), document.activeElement].some(
    (field) =>
      field?.isConnected &&
      field.matches(fields) &&
      !isTick(field as Field) &&
      (field as Field).value,
  );

const readTyped = (field: Field): TypedField => ({
  name: field.isConnected ? nameOf(field) : typedNames.get(field)!,
  value: readField(field),
  hasFocus: field === (field.isConnected ? document.activeElement : [...typed.keys()].at(-1)),
});

/**
 * What the user has clicked, with all around it. It may hold a customer whom he has chosen, or be sending
 * his text. Once it is made anew, the text could go to another customer, or a second time.
 */
const used = new Set<Element>();
let usedPath: string | undefined;
/**
 * Controls of component libraries, which may hold a unit that the user has chosen. Some open and close without a click on
 * them, and others stand in a label, where a click is one for a field.
 */
const choices =
  "[aria-haspopup], [role=combobox], [role=radio], [role=checkbox], [role=switch], [role=slider], [role=tab]";
/** When he has last pressed what may send something. What he had typed before may be on its way. */
let pressedAt = -Infinity;

/** Else he has clicked beside all controls, as many do to leave a field. That may still choose a customer. */
const maySend = (event: Event, target: Element) =>
  event instanceof KeyboardEvent ||
  target.closest(`a, button, summary, [role=button], ${buttons}`) !== null ||
  getComputedStyle(target).cursor === "pointer";

/**
 * The form that the user has sent last, with what he has pressed for that and all around it. Its text may
 * be on the way until he types the next one there.
 */
let sent: { form: HTMLFormElement; pressed: Element[]; path: string } | null = null;

/** Of the press that sends a form. */
function findSentForm(event: Event, target: Element): HTMLFormElement | null {
  const control = target.closest<HTMLButtonElement | HTMLInputElement>("button, input");
  const isSending =
    control?.type === "submit" ||
    (event instanceof KeyboardEvent && !event.defaultPrevented && control?.matches(fields));
  return (isSending && control?.form) || null;
}

const findStanding = <T extends Element>(all: Iterable<T>) =>
  [...all].filter((one) => one.isConnected);

function noteUse(event: Event): void {
  const { target, isTrusted } = event;
  if (!isTrusted || !(target instanceof Element)) return;
  const isTyping =
    event instanceof KeyboardEvent
      ? event.key !== "Enter" ||
        event.isComposing ||
        (target.matches("textarea") && !event.defaultPrevented)
      : target.closest(`label, textarea, select, input:not([type=file], ${buttons})`);
  if (isTyping || isEmptied()) return;
  if (maySend(event, target)) pressedAt = performance.now();
  before = undefined;
  left = undefined;
  takeBackTold();
  const pressed = event.composedPath().filter((one) => one instanceof Element);
  const form = findSentForm(event, target);
  if (form) {
    sent = { form, pressed, path: location.pathname };
    return;
  }
  const standing = findStanding(used);
  used.clear();
  for (const one of [...standing, ...pressed]) used.add(one);
  usedPath = location.pathname;
}

/** Of the others, many hold ids, which no two pages have in common, or follow what is typed. */
const shownAttributes =
  "class src href hidden open data-state aria-pressed aria-selected aria-checked".split(" ");

/** Messages, such as that something was saved, come and go by themselves. */
const unseenElements =
  "script, style, noscript, template, [aria-live], [role=status], [role=alert]";

/**
 * Differs where the page shows something else than before, but for these fields: another customer, or none. A form
 * has its fields as properties, also in place of such as `matches`.
 */
function readLook(except: readonly TypedField[]): number {
  const names = new Set(except.map(({ name }) => name));
  const all = (selector: string) => new Set<Node>(document.querySelectorAll(selector));
  const [unseen, shownFields] = [all(`${unseenElements}, .${overlayClass}`), all(fields)];
  const describe = (node: Node): unknown => {
    if (!(node instanceof Element)) return node instanceof Text ? node.data : "";
    const content = shownFields.has(node)
      ? !names.has(nameOf(node as Field)) && readField(node as Field)
      : [...node.childNodes].filter((one) => !unseen.has(one)).map(describe);
    return [node.tagName, shownAttributes.map((name) => node.getAttribute(name)), content];
  };
  return hashText(JSON.stringify(describe(document.body))).hash;
}

/** React waits a moment for further updates before it draws them. */
const drawMs = 50;

/** How long the scripts may take to draw the fields, once all has come. That may itself take long. */
const longestDrawMs = 10_000;

let goesOn = false;

const { port1, port2 } = new MessageChannel();

function tell(page: TypedFields): void {
  const all: TypedPage = { url: location.href, ...page, scrollY: placeToTell(), goesOn };
  port1.postMessage(all);
}

let isToldEarly = false;
let timer: ReturnType<typeof setTimeout> | undefined;

/** From now on, the user may send or change what was told. */
function takeBackTold(): void {
  if (!isToldEarly || isTakenOut()) return;
  isToldEarly = false;
  tell({ fields: [] });
}

/** The next page goes on with what the user has typed, who has not asked for it. */
export function loadAndGoOn(): void {
  goesOn = true;
  location.reload();
}

/** Those of the former page that this one does not have yet. */
let missing: TypedFields = { fields: [] };

/** An error in a component leaves nothing of a page that React draws, and the next edit often mends it. */
export const isEmptied = (): boolean =>
  document.querySelector(fields) === null && document.body.innerText.trim() === "";
/** What an update has found, until the user does something. */
let before: TypedFields | undefined;
/** What only the next page can go on with: this one may still draw the form again, and empty. */
let left: TypedFields | undefined;
/** Whether an error has taken out all fields. Some apps show it in the place of the component. */
const isTakenOut = (): boolean =>
  document.querySelector(fields) === null &&
  (isEmptied() || (before !== undefined && readAllTyped(true).fields.length > 0));

/** They still hold what was typed there. What was taken out of the page earlier stood elsewhere. */
function findEmptied(): Field[] {
  const all = [...typed.keys()];
  const root = all.at(-1)?.getRootNode();
  return all.filter((field) => field.getRootNode() === root && typed.get(field)! >= pressedAt);
}

function readAllTyped(isGone = isTakenOut()): TypedFields {
  if (left) return left;
  const isUsed = [usedPath, sent?.path].includes(location.pathname);
  const standing = isGone ? findEmptied() : findStanding(typed.keys());
  const own = standing.filter((field) => !isUsed || typed.get(field)! > pressedAt).map(readTyped);
  if (isUsed) return { fields: own, look: (isGone && before?.look) || readLook(own) };
  return { fields: [...own, ...missing.fields], look: missing.look };
}

/**
 * A component whose update brings a further state is made anew, with empty fields. To be called when
 * an update has come and is not drawn yet. Returns whether the former one has taken out what was typed: only the next
 * page can go on with that.
 */
export function keepFieldsOfUpdate(): boolean {
  if (isTakenOut()) {
    if (before) left = readAllTyped(true);
    return left !== undefined;
  }
  // Those that are gone before any update, the app itself has taken out, as with a dialog that was closed.
  if (!before) for (const field of typed.keys()) if (!field.isConnected) typed.delete(field);
  // The former update, a moment ago, has made them anew, and they are not filled yet.
  if (typed.size > 0 && findStanding(typed.keys()).length === 0) return false;
  before = readAllTyped(false);
  // The update may end in an error, whose report keeps a slow computer busy. The browser does not wait for such a page
  // when its frame is replaced.
  if (isToldEarly || before.fields.length > 0) tell(before);
  isToldEarly = before.fields.length > 0;
  clearTimeout(timer);
  timer = setTimeout(takeBackTold, saveMs);
  const told = Array.from(typed, ([former, at]) => ({ ...readTyped(former), former, at }));
  const standing = findStanding(new Set([...used, ...(sent?.pressed ?? [])]));
  setTimeout(() => {
    if (standing.every((one) => one.isConnected))
      fillFields(told.filter(({ former }) => !former.isConnected));
  }, drawMs);
  return false;
}

/**
 * A page that is loaded anew because its app has changed goes on with what the user has typed. What he
 * has sent meanwhile, its fields no longer hold when the page ends, so nothing that lasts is told before.
 */
export function keepTypedFields(): void {
  let hasFormer = false;
  postToPanel({ type: "morvint-page-keeps-fields", port: port2 }, [port2]);
  const noteField = ({ isTrusted, target }: Event) => {
    if (!isTrusted || !(target instanceof Element) || !target.matches(fields)) return;
    if (sent?.form.contains(target)) sent = null;
    left = undefined;
    // That the page looks otherwise than the former one says nothing of what is typed here.
    if (missing.look !== undefined) missing = { fields: [] };
    const field = target as Field;
    const now = performance.now();
    // What the form still holds of the entry before, such as its customer, belongs to this one, too.
    if (field.form)
      for (const one of document.querySelectorAll<Field>(fields))
        if (one.form === field.form && typedNames.has(one)) typed.set(one, now);
    noteTyped(field, now);
  };
  const noteLeaving = ({ target }: Event) => {
    const field = target as Field;
    const at = performance.now();
    // Not where the app takes the field away, as once its text is sent.
    queueMicrotask(() => field.isConnected && typed.has(field) && typed.set(field, at));
  };
  const noteChoice = ({ target }: Event) => {
    if (!(target instanceof Element) || !target.matches(choices) || target.matches(fields)) return;
    used.add(target);
    usedPath = location.pathname;
  };
  followPlace();
  window.addEventListener("input", noteField, true);
  window.addEventListener("focusin", noteChoice, true);
  window.addEventListener("focusout", noteLeaving, true);
  // Not on the window, where a click that picks a component ends.
  document.addEventListener("click", noteUse, true);
  // Not before the app, which may take it for its own.
  window.addEventListener("keydown", noteUse);
  navigator.serviceWorker?.addEventListener("message", ({ data }) => {
    if (data?.type === "network-request" && data.method !== "GET") noteSaving();
  });
  window.addEventListener("pagehide", () => {
    // A page may be replaced before it has got the fields of the former one, which then go to the next one.
    if (typed.size === 0 && placeToTell() === 0 && !hasFormer && !isToldEarly) return;
    tell(readAllTyped());
  });

  onPanelMessages({
    "morvint-fill-fields"({ fields: told, scrollY, look }) {
      hasFormer = true;
      scrollBack(scrollY);
      missing = { fields: told, look };
      const looksAsBefore = () => look === undefined || readLook(told) === look;
      whenParsed(() => {
        const endsAt = performance.now() + longestDrawMs;
        (function fill() {
          if (missing.fields !== told) return;
          // A dialog that he opens may be for another customer, and look the same.
          if (usedPath !== undefined || sent || (looksAsBefore() && fillFields(told)))
            missing = { fields: [] };
          else if (performance.now() < endsAt) setTimeout(fill, drawMs);
        })();
      });
    },
  });
}

/**
 * Returns false, and fills none, while the page lacks one that holds something: without the customer, an amount
 * could be that of another. Of several with one name, none can be told from the others.
 */
function fillFields(all: (TypedField & { at?: number })[]): boolean {
  const present = Map.groupBy(document.querySelectorAll<Field>(fields), nameOf);
  const told = all.map((one) => {
    const [field, ...others] = (one.name && present.get(one.name)) || [];
    const isFound = field && others.length === 0 && canHold(field, one.value);
    return { ...one, field: isFound ? field : undefined };
  });
  if (told.some(({ field, value }) => !field && value)) return false;
  for (const { field, value, hasFocus, at = -Infinity } of told) {
    if (!field || typed.has(field)) continue;
    noteTyped(field, at);
    if (readField(field) !== value) setField(field, value);
    if (!hasFocus) continue;
    // The user may have scrolled away from the field.
    const { scrollY: top } = window;
    field.focus();
    window.scrollTo({ top, behavior: "instant" });
  }
  return true;
}

const findOption = (field: HTMLSelectElement, text: TypedField["value"]) =>
  [...field.options].find((option) => textOfOption(option) === text);

const canHold = (field: Field, value: TypedField["value"]) =>
  !(field instanceof HTMLSelectElement) || findOption(field, value) !== undefined;

function setField(field: Field, value: TypedField["value"]): void {
  if (isTick(field)) {
    // React follows the click. That of another one ends the tick of a radio button.
    if (value || field.type === "checkbox") field.click();
    return;
  }
  if (field instanceof HTMLSelectElement) findOption(field, value)!.selected = true;
  // Libraries that follow a field replace its own property.
  else
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value")?.set?.call(field, value);
  for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
}
