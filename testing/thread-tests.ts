import { globSync } from "tinyglobby";
import { importsOf, isTestCode, sourceOf } from "./imports.ts";

/**
 * A thread shares its process: the home folder stays that of the process whatever the thread's
 * environment says, it hears no signals, and starting a program takes longer from a large process.
 */
const ownProcess =
  /\bprocess\.|\bstubEnv\b|\bhomedir\b|child_process|\b(startProcess|spawnBuffered|runProgram|runGit)\b/;

const known = new Map<string, boolean>();

function needsProcess(file: string): boolean {
  let needs = known.get(file);
  if (needs === undefined) {
    known.set(file, false);
    needs =
      ownProcess.test(sourceOf(file)) ||
      importsOf(file).some(
        (name) => name.endsWith(".ts") && isTestCode(name) && needsProcess(name),
      );
    known.set(file, needs);
  }
  return needs;
}

/** Which of these tests can run in a thread, as far as they and what they import from test code tell. */
export const findThreadTests = (pattern: string, ignore: string[]): string[] =>
  globSync(pattern, { ignore }).filter((file) => !needsProcess(file));
