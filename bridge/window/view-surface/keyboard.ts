/// <reference lib="dom" />
import type { SurfaceMessage, ViewKeyInput } from "#bridge/shared/embedded-view.ts";
import { modifiersOf } from "./modifiers.ts";

// On macOS these belong to the menu bar, which the view's browser does not have.
const macCommands: Record<string, string> = { a: "selectAll", c: "copy", x: "cut", z: "undo" };

export function forwardKeyboard(
  field: HTMLTextAreaElement,
  send: (message: SurfaceMessage) => void,
  takesKey?: (event: KeyboardEvent) => boolean,
): void {
  const sendText = (text: string) => {
    field.value = "";
    send({ type: "text", text });
  };

  forgetPressesFromElsewhere(field);
  field.addEventListener("keydown", (event) => {
    // The window's shortcuts rest while the page has the keyboard.
    event.stopPropagation();
    if (isComposing(event) || isPaste(event)) return;
    event.preventDefault();
    if (!takesKey?.(event)) send({ type: "key", input: keyPress(event) });
  });
  field.addEventListener("keyup", (event) => {
    if (!isComposing(event)) send({ type: "key", input: { type: "keyUp", ...keyOf(event) } });
  });
  field.addEventListener("compositionupdate", ({ data }) =>
    send({ type: "composition", text: data }),
  );
  field.addEventListener("compositionend", ({ data }) => sendText(data));
  // Text without a key press: pasted, dictated, or picked from a palette.
  field.addEventListener("input", (event) => {
    if (field.value && !event.isComposing) sendText(field.value);
  });
}

/**
 * A key may go down in another field and move the focus here. The rest of that press is not for the page: the Enter
 * that opens an address would send the form of the page before.
 */
function forgetPressesFromElsewhere(field: HTMLTextAreaElement): void {
  const pressed = new Set<string>();
  for (const type of ["keydown", "keypress", "keyup"] as const)
    field.addEventListener(type, (event) => {
      if (type === "keydown" && !event.repeat) pressed.add(event.code);
      if (pressed.has(event.code)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    });
  field.addEventListener("blur", () => pressed.clear());
}

/** Without a name come the letters that another program types, such as one that fills in phrases. */
const isComposing = (event: KeyboardEvent) =>
  event.isComposing || ["Process", "Dead", "Unidentified", "\0"].includes(event.key);

/** The view's browser has a clipboard of its own, so the field has to receive the user's. */
const isPaste = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) =>
  ((ctrlKey || metaKey) && !altKey && key.toLowerCase() === "v") || (shiftKey && key === "Insert");

function keyOf(event: KeyboardEvent): Omit<ViewKeyInput, "type"> {
  return {
    key: event.key,
    code: event.code,
    windowsVirtualKeyCode: event.keyCode,
    modifiers: modifiersOf(event),
    autoRepeat: event.repeat,
  };
}

function keyPress(event: KeyboardEvent): ViewKeyInput {
  const text = typedText(event);
  if (text) return { type: "keyDown", text, ...keyOf(event) };
  const command = event.metaKey ? macCommands[event.key.toLowerCase()] : undefined;
  const commands = command ? [command === "undo" && event.shiftKey ? "redo" : command] : [];
  return { type: "rawKeyDown", commands, ...keyOf(event) };
}

function typedText(event: KeyboardEvent): string {
  // Windows reports AltGr as Ctrl and Alt.
  if ((event.ctrlKey || event.metaKey) && !event.getModifierState("AltGraph")) return "";
  if (event.key === "Enter") return "\r";
  return /^.$/u.test(event.key) ? event.key : "";
}
