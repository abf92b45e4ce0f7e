// What the browser's stack tells of the code that now runs.

/**
 * In a development server, React's strict mode runs all effects of a page twice. The one that loads the entries would
 * then find what the one that saves has left, and not what it finds in the published app.
 */
export const isSecondRun = () => readStack().includes("DoubleInvokeEffects");

function readStack(): string {
  const { stackTraceLimit } = Error;
  Error.stackTraceLimit = Infinity;
  const { stack = "" } = new Error();
  Error.stackTraceLimit = stackTraceLimit;
  return stack;
}

/** The app's own module that now runs, with the time of its last change. */
export const findModule = () =>
  readStack()
    .split("\n")
    .find((line) => line.includes(`${location.origin}/src/`))
    ?.match(/\/src\/[^:]+/)?.[0];

/** Whether changed code runs as it is loaded, and not a function of it. */
export const isModuleRun = () =>
  /^ +at http[^ ]+\?t=\d+:\d+:\d+$/.test(readStack().split("\n").at(-1) ?? "");
