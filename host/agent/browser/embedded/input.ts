// The agent's own hand: the browser cannot tell it from the user's.
import {
  modifierBits,
  type Gesture,
  type ViewKeyInput,
  type ViewPoint,
} from "#bridge/shared/embedded-view.ts";
import type { EmbeddedView } from "#host/desktop/types.ts";

export async function moveTo(view: EmbeddedView, place: ViewPoint): Promise<void> {
  await view.input({ type: "mouse", input: { type: "mouseMoved", modifiers: 0, ...place } });
}

export async function clickAt(view: EmbeddedView, place: ViewPoint): Promise<void> {
  const press = { button: "left", clickCount: 1 } as const;
  await moveTo(view, place);
  for (const type of ["mousePressed", "mouseReleased"] as const)
    await view.input({ type: "mouse", input: { type, modifiers: 0, ...press, ...place } });
}

/** The names of keys, with the code that the browser knows them by, and what they type. */
const namedKeys: Record<string, [code: number, text?: string]> = {
  Backspace: [8],
  Tab: [9],
  Enter: [13, "\r"],
  Escape: [27],
  Space: [32, " "],
  PageUp: [33],
  PageDown: [34],
  End: [35],
  Home: [36],
  ArrowLeft: [37],
  ArrowUp: [38],
  ArrowRight: [39],
  ArrowDown: [40],
  Delete: [46],
  ...Object.fromEntries(Array.from({ length: 12 }, (_, n) => [`F${n + 1}`, [112 + n]])),
};

/** As models write them. */
const otherNames: Record<string, string> = {
  return: "Enter",
  esc: "Escape",
  " ": "Space",
  left: "ArrowLeft",
  up: "ArrowUp",
  right: "ArrowRight",
  down: "ArrowDown",
  del: "Delete",
};

const modifiers: Record<string, number> = {
  alt: modifierBits.altKey,
  option: modifierBits.altKey,
  control: modifierBits.ctrlKey,
  ctrl: modifierBits.ctrlKey,
  meta: modifierBits.metaKey,
  cmd: modifierBits.metaKey,
  command: modifierBits.metaKey,
  shift: modifierBits.shiftKey,
};

const command = modifierBits.ctrlKey | modifierBits.metaKey;

/** A key such as "Enter", one with modifiers such as "Control+a", or a text that is typed. */
export async function sendKeys(view: EmbeddedView, keys: string): Promise<void> {
  const press = findPress(keys);
  if (!press) {
    const { origin } = URL.parse(view.url()) ?? {};
    for (const text of keys.split(/(\r?\n)/).filter(Boolean)) {
      // Whatever has the focus there would take the rest.
      if (URL.parse(view.url())?.origin !== origin)
        throw new Error("Another site has opened, so the rest was not typed.");
      // On a keyboard a line ends with Enter, which sends a form.
      if (/^\r?\n$/.test(text)) await sendKeys(view, "Enter");
      else await view.input({ type: "text", text });
    }
    return;
  }
  const { key, bits, types } = press;
  const input = { ...key, modifiers: bits, autoRepeat: false };
  const down: ViewKeyInput = types
    ? { ...input, type: "keyDown" }
    : { ...input, text: undefined, type: "rawKeyDown", commands: commandsOf(key.key, bits) };
  await view.input({ type: "key", input: down });
  await view.input({ type: "key", input: { ...input, text: undefined, type: "keyUp" } });
}

/** Whether keys write more than a blank or a line break, or insert what was copied elsewhere. */
export function writesText(keys: string): boolean {
  const press = findPress(keys);
  if (!press) return keys.trim() !== "";
  const { key, bits, types } = press;
  return types ? key.text?.trim() !== "" : (bits & command) !== 0 && /^v$/i.test(key.key);
}

const movingKeys = new Set("Tab Escape PageUp PageDown End Home".split(" "));

/**
 * What keys do in a page: lead through it, mark or copy; write or erase in a field; or press something there. A page
 * may wait for any other key, such as F10 to send a letter.
 */
export function gestureOfKeys(keys: string): Gesture {
  const press = findPress(keys);
  if (!press) return /[\r\n]/.test(keys) ? "press" : "write";
  const { key, bits, types } = press;
  if (key.key === "Enter") return bits === 0 ? "enter" : "press";
  if (types) return "write";
  const held = bits & ~modifierBits.shiftKey;
  // Without a field, some pages take them for a yes or a no.
  if (held === 0 && key.key.startsWith("Arrow")) return "choose";
  if (held === 0 && movingKeys.has(key.key)) return "move";
  if (held === 0 && /^(Backspace|Delete)$/.test(key.key)) return "write";
  if (bits !== modifierBits.ctrlKey && bits !== modifierBits.metaKey) return "press";
  if (/^[ac]$/i.test(key.key)) return "move";
  return /^[vxyz]$/i.test(key.key) ? "write" : "press";
}

/** Whether keys are a text, and no single key with or without modifiers. */
export const isTypedText = (keys: string): boolean => keys.trim() !== "" && !findPress(keys);

/** The key that is pressed once, unless the keys are a text. */
function findPress(keys: string) {
  const parts = keys.length > 1 ? keys.split("+") : [keys];
  const wanted = parts.at(-1) ?? "";
  const held = parts.slice(0, -1).map((name) => modifiers[name.trim().toLowerCase()]);
  const key = findKey(wanted.length > 1 ? wanted.trim() : wanted);
  if (!key || held.includes(undefined)) return undefined;
  const bits = held.reduce<number>((sum, bit) => sum | (bit ?? 0), 0);
  // With Control held a key types nothing.
  return { key, bits, types: Boolean(key.text) && (bits & ~modifierBits.shiftKey) === 0 };
}

function findKey(name: string) {
  const wanted = otherNames[name.toLowerCase()] ?? name;
  const known = Object.keys(namedKeys).find((key) => key.toLowerCase() === wanted.toLowerCase());
  if (known) {
    const [code, text] = namedKeys[known] ?? [0];
    return { key: text === " " ? " " : known, code: known, windowsVirtualKeyCode: code, text };
  }
  if (!/^.$/u.test(name)) return undefined;
  const code = /[a-z]/i.test(name) ? `Key${name.toUpperCase()}` : "";
  const number = /[a-z0-9]/i.test(name) ? (name.toUpperCase().codePointAt(0) ?? 0) : 0;
  return { key: name, code, windowsVirtualKeyCode: number, text: name };
}

/** The browser without windows has no menu whose shortcuts these would be. */
const commandsOf = (key: string, bits: number) =>
  bits & command && key.toLowerCase() === "a" ? ["selectAll"] : [];
