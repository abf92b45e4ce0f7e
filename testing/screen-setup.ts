// Runs before every screen test file.
import { expect } from "vitest";
import { userEvent } from "vitest/browser";
import { stopClockDuringCommands } from "./screen-clock.ts";

stopClockDuringCommands();

// Our buttons can have the focus while they are disabled, so the browser itself does not disable them.
const isDisabled = (element: Element) => element.matches(":disabled, [aria-disabled=true]");
expect.extend({
  toBeDisabled: (element: Element) => ({
    pass: isDisabled(element),
    message: () => `${element.outerHTML} is ${isDisabled(element) ? "" : "not "}disabled`,
  }),
  toBeEnabled: (element: Element) => ({
    pass: !isDisabled(element),
    message: () => `${element.outerHTML} is ${isDisabled(element) ? "disabled" : "enabled"}`,
  }),
});

// Where it finds these two, React's development build records each render for the browser's developer
// tools, which nobody has open. Its warnings stay.
Reflect.deleteProperty(console, "timeStamp");
Reflect.deleteProperty(console, "createTask");

// The pointer rests where the file before has left it, and would choose what appears below it.
const position = { x: innerWidth - 1, y: innerHeight - 1 };
await userEvent.hover(document.documentElement, { position, force: true });
