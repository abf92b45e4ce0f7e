import type { TypedField, TypedPage } from "#bridge/shared/preview-page/messages.ts";
import { whenParsed } from "../dom.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const fields =
  "textarea, select, input:not([type=password], [type=file], [type=hidden], [type=submit], [type=button])";
const naming = ["type", "id", "name", "placeholder"] as const;

const isTick = (field: Field): field is HTMLInputElement =>
  field instanceof HTMLInputElement && /^(?:checkbox|radio)$/.test(field.type);

/** A tick stands for the value beside it, which tells apart those of one name. */
const nameOf = (field: Field): string =>
  JSON.stringify([
    field.localName,
    ...naming.map((name) => field.getAttribute(name)),
    isTick(field) && field.value,
  ]);

const readField = (field: Field) => (isTick(field) ? field.checked : field.value);

const typed = new Set<Field>();

const readTyped = (field: Field): TypedField => ({
  name: nameOf(field),
  value: readField(field),
  hasFocus: field === document.activeElement,
});

/** React waits a moment for further updates before it draws them. */
const drawMs = 50;

/**
 * A component whose update brings a further state is made anew, with empty fields. To be called when
 * an update has come and is not drawn yet.
 */
export function keepFieldsOfUpdate(): void {
  const standing = [...typed].filter((field) => field.isConnected);
  const told = standing.map((field) => ({ field, ...readTyped(field) }));
  setTimeout(() => {
    for (const { field, ...one } of told) if (!field.isConnected) fillField(one);
  }, drawMs);
}

/**
 * A page that is loaded anew because its app has changed goes on with what the user has typed. What he
 * has sent meanwhile, its fields no longer hold when the page ends, so nothing is told before.
 */
export function keepTypedFields(): void {
  const { port1, port2 } = new MessageChannel();
  /** Those of the former page that this one does not have yet. */
  const missing = new Set<TypedField>();
  postToPanel({ type: "morvint-page-keeps-fields", port: port2 }, [port2]);
  const noteField = ({ isTrusted, target }: Event) => {
    if (isTrusted && target instanceof Element && target.matches(fields))
      typed.add(target as Field);
  };
  window.addEventListener("input", noteField, true);
  window.addEventListener("pagehide", () => {
    // It may be replaced before it has got those of the former page, which then go to the next one.
    if (typed.size === 0 && missing.size === 0) return;
    const standing = [...typed].filter((field) => field.isConnected);
    const told = standing.map(readTyped);
    const page: TypedPage = { url: location.href, fields: [...told, ...missing] };
    port1.postMessage(page);
  });

  onPanelMessages({
    "morvint-fill-fields"({ fields: former }) {
      for (const one of former) missing.add(one);
      const fill = () => {
        for (const one of missing) if (fillField(one)) missing.delete(one);
      };
      whenParsed(fill);
      // A script may have made them only by then.
      if (document.readyState !== "complete") window.addEventListener("load", fill, { once: true });
    },
  });
}

/** Returns false while the page has no such field. Of several, none can be told from the others. */
function fillField({ name, value, hasFocus }: TypedField): boolean {
  const [field, ...others] = [...document.querySelectorAll<Field>(fields)].filter(
    (one) => nameOf(one) === name,
  );
  if (!field || others.length > 0) return false;
  if (typed.has(field)) return true;
  typed.add(field);
  if (readField(field) !== value) {
    // Libraries that follow a field replace its own property.
    const property = isTick(field) ? "checked" : "value";
    const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), property) ?? {};
    set?.call(field, value);
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  }
  if (hasFocus) field.focus();
  return true;
}
