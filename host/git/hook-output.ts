import { sep } from "node:path";
import { stripVTControlCharacters } from "node:util";
import { redacted } from "#host/base/secret-files.ts";

/**
 * lint-staged, which most hooks of web projects run, prints a dozen of these before its errors or those of the next
 * hook. npm warns of each setting that we give to pnpm.
 */
const progress = /^(?:\[(?:STARTED|COMPLETED|SKIPPED)\]|npm warn Unknown env config) .*\n?/gm;
const maxLines = 8;
const maxLength = 1_000;
/** Hooks get the variables of git, and some print them all. */
const logins = /\b(?:gh[pousr]|github_pat)_\w+|(?<=\bbasic )[\w+/=]+|(?<=:\/\/)[^\s/@]+(?=@)/gi;

/** What a hook of the project has printed, or the end of it: there stands why it refuses. */
export function describeHookOutput(output: string, path: string): string {
  const text = stripVTControlCharacters(output)
    .replaceAll(path + sep, "")
    .replace(progress, "")
    .trim();
  const lines = text.replace(logins, redacted).split("\n");
  const end = lines.slice(-maxLines).join("\n");
  const isWhole = lines.length <= maxLines && end.length <= maxLength;
  return isWhole ? end : `...\n${end.slice(-maxLength)}`;
}
