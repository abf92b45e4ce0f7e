// Runs before every screen test file.
import * as React from "react";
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

// It also takes a stack trace for each element, of which a warning would name the component that made it.
// Like this it believes that it has taken enough of them.
const internals = Reflect.get(
  React,
  "__CLIENT_INTERNALS_DO_NOT_USE_OR_WARN_USERS_THEY_CANNOT_UPGRADE",
);
Object.defineProperty(internals, "recentlyCreatedOwnerStacks", { get: () => Infinity, set() {} });

// The pointer rests where the file before has left it, and would choose what appears below it.
const position = { x: innerWidth - 1, y: innerHeight - 1 };
await userEvent.hover(document.documentElement, { position, force: true });
