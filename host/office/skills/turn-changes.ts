// What answers have done to the saved skills. It is kept as their changes of a project's files are, under
// a name of its own, so that an undo takes it back as well.
import { basename } from "node:path";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { dropRecord, readRecord, recordChange } from "#host/apps/changes/record.ts";
import { carryOut, planReversal } from "#host/apps/changes/reversal.ts";
import { readSkillsFolder, skillPath, skillsDir } from "./skills-folder.ts";

const recordOf = (turn: string) => `${turn}-skills`;
const undoneRecordOf = (turn: string) => `${turn}-skills-undone`;

/** Runs a change of skills for a turn; `newNames` are those that it may give. */
export async function changeSkillsForTurn<T>(
  turn: string,
  newNames: readonly string[],
  change: () => T,
): Promise<T> {
  const paths = [...readSkillsFolder().map(({ path }) => path), ...newNames.map(skillPath)];
  const places = [...new Set(paths.map((path) => basename(path)))];
  const place = { folder: skillsDir(), record: recordOf(turn) };
  return (await recordChange(place, places, async () => change())).result;
}

/** Takes back what these turns have done to the skills, or does it again. Later changes stay. */
export async function followSkills(
  type: "CARRIED_OUT" | "UNDONE",
  turns: readonly string[],
): Promise<void> {
  const folder = skillsDir();
  for (const turn of turns) {
    const undone = undoneRecordOf(turn);
    const record = type === "UNDONE" ? recordOf(turn) : undone;
    const changes = (await readRecord(record)) ?? [];
    if (changes.length === 0) continue;
    const { steps, overlapping } = await planReversal(folder, changes);
    const own = { steps: steps.filter(({ path }) => !overlapping.includes(path)) };
    const places = own.steps.map(({ path }) => path);
    if (type === "UNDONE")
      await recordChange({ folder, record: undone }, places, () => carryOut(folder, own));
    else {
      await carryOut(folder, own);
      await dropRecord(undone, []);
    }
    publishInvalidations([{ family: "skills" }]);
  }
}
