// What the browser's stack tells of the code that now runs.

/**
 * In a development server, React's strict mode runs all effects of a page twice. The one that loads the entries would
 * then find what the one that saves has left, and not what it finds in the published app.
 */
export const isSecondRun = () => readStack().includes("DoubleInvokeEffects");

/** Whether changed code runs as it is loaded, and not a function of it. */
export const isModuleRun = () =>
  /^ +at http[^ ]+\?t=\d+:\d+:\d+$/.test(readStack().split("\n").at(-1) ?? "");

function readStack(): string {
  const { stackTraceLimit } = Error;
  Error.stackTraceLimit = Infinity;
  const { stack = "" } = new Error();
  Error.stackTraceLimit = stackTraceLimit;
  return stack;
}
