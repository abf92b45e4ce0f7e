import { z } from "zod";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { longGap } from "#bridge/shared/outside-text.ts";
import { commandLine } from "#bridge/shared/command-line.ts";
import { breakOfLine, directionOfText, joinerOfWord } from "#bridge/shared/word-joiners.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

// Strict: the user approves what is shown, so a field that is not shown keeps the text as it is.
const commandPreview = z.strictObject({
  command: z.string(),
  args: z.array(z.string()),
  workingDirectory: z.string(),
  timeoutSeconds: z.number(),
  /** Files that are too large to be kept for an undo. */
  notKept: z.array(z.string()).optional(),
  /** What lies in a folder of documents and may change what the command does. */
  obeys: z.array(z.string()).optional(),
});

/** What the model has written for a site. */
const textPreview = z.strictObject({
  text: z.string(),
  sendsTo: z.string(),
  /** The answer also holds for the later runs of a task. */
  inEachRun: z.boolean().optional(),
});
const pressPreview = z.strictObject({
  text: z.string(),
  pressesOn: z.string(),
  writes: z.boolean().optional(),
});
const scriptPreview = z.strictObject({ script: z.string() });
const skillPreview = z.strictObject({
  skill: z.string(),
  "new name": z.string().optional(),
  description: z.string().optional(),
  instructions: z.string().optional(),
});

const taskPreview = z.strictObject({ task: z.string(), prompt: z.string(), runs: z.string() });

/** The host describes a command as JSON; people read it more safely as a command line. */
export function readablePreview(preview: string): {
  text: string;
  note?: Phrase;
  warnings?: Phrase[];
} {
  const shown = parseJson(preview);
  const sent = textPreview.safeParse(shown).data;
  if (sent)
    return {
      text: sent.text,
      warnings: [
        phrase(`home:shared.userInput.${sent.inEachRun ? "sendsToInRuns" : "sendsTo"}`, {
          site: sent.sendsTo,
        }),
      ],
    };
  const press = pressPreview.safeParse(shown).data;
  if (press)
    return {
      text: press.text,
      warnings: [
        phrase(`home:shared.userInput.${press.writes ? "writesOn" : "pressesOn"}`, {
          site: press.pressesOn,
        }),
      ],
    };
  if (scriptPreview.safeParse(shown).success)
    return { text: readableInput(preview), warnings: [phrase("home:shared.userInput.runsScript")] };
  if (skillPreview.safeParse(shown).success)
    return {
      text: readableInput(preview),
      warnings: [phrase("home:shared.userInput.changesSkill")],
    };
  if (taskPreview.safeParse(shown).success)
    return {
      text: readableInput(preview),
      warnings: [phrase("home:shared.userInput.createsTask")],
    };
  const { data } = commandPreview.safeParse(shown);
  if (!data) return { text: readableInput(preview) };
  return {
    text: commandLine([data.command, ...data.args]),
    note: phrase("home:shared.userInput.inAtMostS", {
      workingDirectory: data.workingDirectory,
      timeoutSeconds: data.timeoutSeconds,
    }),
    warnings: [
      data.obeys && phrase("home:shared.userInput.obeys", { files: data.obeys.join(", ") }),
      data.notKept && phrase("home:shared.userInput.notKept", { files: data.notKept.join(", ") }),
    ].filter((warning) => warning !== undefined),
  };
}

/** What a tool is called with, in words where it is JSON. */
export function readableInput(preview: string): string {
  const input = parseJson(preview);
  return isRecord(input) ? inWords(input) : preview;
}

/** Each field of a call in its own lines. A single one needs no name. */
function inWords(input: Record<string, unknown>): string {
  const fields = Object.entries(input).map(([name, value]) => {
    const text = typeof value === "string" ? value : JSON.stringify(value, null, 2);
    // Indented, so that no line of a text looks like a field of its own.
    return { name: name.replaceAll("_", " "), text: text.replaceAll("\n", "\n  ") };
  });
  const [first, ...others] = fields;
  if (first && others.length === 0) return first.text;
  return fields.map(({ name, text }) => `${name}: ${text}`).join("\n");
}

/** A call that a mission's ledger keeps, such as `delete_file({"file_path":"a.txt"})`. */
export function readableCall(call: string): string {
  const [, , input = ""] = /^([\w.-]+)\((.*)\)$/s.exec(call) ?? [];
  const parsed = parseJson(input);
  return isRecord(parsed) ? inWords(parsed) : call;
}

/** One argument a line: where a program will be started again and again, each one counts. */
export const programLines = (words: readonly string[]): string =>
  words.map((word) => commandLine([word])).join("\n");

const signOf = (character: string) =>
  `⟨U+${(character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, "0")}⟩`;

/**
 * A name as lists of files show it: what turns letters round would make a program look like a document.
 * Other hidden characters belong to names in many scripts.
 */
export const revealTurned = (name: string): string =>
  name.replace(/[\u202a-\u202e\u2066-\u2069]/g, signOf);

const joinerOfEmoji = String.raw`(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}]\uFE0F?)\u200D(?=\p{Extended_Pictographic})`;

/**
 * What is invisible, or turns the text after it round. Line feeds and tabs show as they are, and so do the
 * texts of many languages, of which each other word holds a joiner, or a sign for its direction.
 */
const hidden = new RegExp(
  String.raw`(?!${joinerOfWord}|${breakOfLine}|${directionOfText}|${joinerOfEmoji}|[\n\t])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\u115f\u1160\u2800\u3164\uffa0]`,
  "gv",
);

/**
 * Gives what could make a text look like another one a visible sign: a character such as ⟨U+202E⟩,
 * and a gap such as ⟨␣×400⟩ or ⟨↵×50⟩.
 */
export function revealHidden(text: string): string {
  return text.replace(hidden, signOf).replace(longGap, (gap) => {
    const lines = gap.split("\n").length - 1;
    return lines > 0 ? `\n⟨↵×${lines}⟩\n` : ` ⟨␣×${gap.length}⟩ `;
  });
}

/** Applies `revealHidden` to each text in a record or list that the user decides on. */
export function revealAll<T>(value: T): T {
  if (typeof value === "string") return revealHidden(value) as T;
  if (Array.isArray(value)) return value.map((item: unknown) => revealAll(item)) as T;
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [name, revealAll(item)]),
  ) as T;
}
