import { readFileSync } from "node:fs";
import { join } from "node:path";
import { applicationFolder } from "#host/core/project-files.ts";

export const textsFolder = join(applicationFolder, "host", "chat", "prompts", "texts");

const templates = new Map<string, string>();

/**
 * Renders a file of `texts/`. In it, `[[NAME]]` stands for a value, and
 * `[[IF name]]...[[ELSE]]...[[END]]` depends on one; conditions do not nest. Values are inserted
 * verbatim, also when they hold such markers themselves.
 */
export function promptText(name: string, values: Record<string, string | boolean> = {}): string {
  const valueOf = (key: string) => {
    const value = values[key];
    if (value === undefined) throw new Error(`The prompt text "${name}" needs a value for ${key}`);
    return value;
  };
  return loadTemplate(name)
    .replaceAll(
      /\[\[IF (\w+)]](.*?)(?:\[\[ELSE]](.*?))?\[\[END]]/gs,
      (_whole, key: string, whenSet: string, otherwise = "") =>
        valueOf(key) ? whenSet : otherwise,
    )
    .trimEnd()
    .replaceAll(/\[\[([A-Z_]+)]]/g, (_whole, key: string) => String(valueOf(key)));
}

function loadTemplate(name: string): string {
  let template = templates.get(name);
  if (template === undefined) {
    template = readFileSync(join(textsFolder, `${name}.md`), "utf8")
      .replaceAll("\r\n", "\n")
      // A marker that has a line to itself leaves no empty line behind.
      .replaceAll(/^(\[\[(?:IF \w+|ELSE|END)]])\n/gm, "$1");
    templates.set(name, template);
  }
  return template;
}

/** Joins the sections that are present with blank lines. */
export function joinSections(...sections: (string | false | undefined)[]): string {
  return sections.filter(Boolean).join("\n\n");
}
