/*
 * Returns a built-in guide, or guides from the project's folder under a heading each. Without
 * arguments it tries a fixed list of names at once and joins those that exist. A name that yields
 * nothing is dropped, and the message that nothing was found comes only when all of them are.
 */
import { z } from "zod";
import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { readFileLines } from "#host/apps/files/bounded-reader.ts";
import { safeJoin } from "#host/base/safe-paths.ts";
import { GUIDE_NAMES, readGuide } from "#host/chat/prompts/guides.ts";
import { checkAllowedFiles } from "../../tool-set/guard.ts";
import { defineTool, type ToolCall } from "../../tool-set/tool.ts";

const projectGuides = ["AI_RULES.md", "AGENTS.md", "CLAUDE.md", "README.md", "CONTRIBUTING.md"];
/**
 * In characters, for each guide and without its heading, so five full guides give about 81 920 in
 * all.
 */
const maxLength = 16_384;

export const readGuideTool = defineTool({
  name: "read_guide",
  effect: "reads",
  isEssential: true,
  needsCode: true,
  offeredTo: ["main", "reader", "editor"],
  summary: "Read a project guide or documentation file (e.g. AGENTS.md).",
  description:
    "Read a guide of the project, such as README.md or AGENTS.md; without arguments those that it has.",
  input: z.object({
    path: z.string().optional(),
    // Prompts name the guide where one is needed, so the model is not sent their list.
    guide: z.string().describe("A built-in guide instead.").pipe(z.enum(GUIDE_NAMES)).optional(),
  }),
  failure: () => "Error reading guide",
  async run({ path, guide }, call) {
    const names = path ? [path] : projectGuides;
    // A built-in guide wins when both arguments are given, and the path is then ignored.
    if (guide) return call.inFolder((folder) => readGuide(guide, folder));
    const parts = await call.inFolder((folder) =>
      Promise.all(names.map((name) => readProjectGuide(folder, name, call))),
    );
    const missing = path
      ? `Guide file "${path}" not found.`
      : "No project guide files (AI_RULES.md, AGENTS.md, README.md) found in the project root.";
    return parts.filter(Boolean).join("\n\n---\n\n") || missing;
  },
});

async function readProjectGuide(
  folder: string,
  name: string,
  call: ToolCall,
): Promise<string | undefined> {
  // A file that this call may not read counts as missing, so that it doesn't fail the others.
  if (checkAllowedFiles(call, name)) return undefined;
  // This stands before the `try`, so that an error about the path itself is not taken for a
  // missing guide.
  const file = { rootPath: folder, filePath: safeJoin(folder, name), displayPath: name };
  try {
    return `# ${name}\n${(await readFileLines(file)).content.slice(0, maxLength)}`;
  } catch (error) {
    // `Promise.all` fails with the first error, so one absent name would cost all the other
    // guides. Errors of any other kind are still thrown.
    const isNoGuide =
      isVelkrinStudioError(error) &&
      (error.kind === ErrorKind.NotFound || error.kind === ErrorKind.Validation);
    if (isNoGuide) return undefined;
    throw error;
  }
}
