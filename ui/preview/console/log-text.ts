// oxlint-disable-next-line no-control-regex
const controlCodes = /\x1b\[[\d;]*[a-z]|[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/gi;

/**
 * Removes what only a terminal understands, colour codes and control characters, and the empty lines
 * with which programs set their messages apart there.
 */
export const plainLogText = (text: string): string =>
  text
    .replace(controlCodes, "")
    .replace(/^\s*\n/, "")
    .trimEnd();

const timeFormat = new Intl.DateTimeFormat("en-US", { timeStyle: "medium", hourCycle: "h23" });

/** Such as "14:03:27". */
export const formatConsoleTime = (timestamp: number): string => timeFormat.format(timestamp);
