// The generated file that says which Supabase project an app's pages work with.
import { locateEntry, readProjectText } from "#host/base/project-folder.ts";
import type { SupabaseProject } from "../app-links.ts";
import { changeFiles, type TextChange } from "./change-files.ts";
import { projectIdOfUrl, supabaseProjectUrl } from "./client.ts";
import { getSupabasePublishableKey } from "./keys.ts";
import { findOtherInVariables, variableChanges } from "./variables.ts";

export const clientFile = "src/integrations/supabase/client.ts";
const commentOrString = /\/\/[^\n]*|\/\*[^]*?(?:\*\/|$)|(["'`])(?:\\[^]|(?!\1)[^\\])*\1?/g;
const lineOf = (name: string) =>
  new RegExp(
    String.raw`^[ \t]*(?:export[ \t]+)?(?:(?:const|let|var)[ \t]+)?${name}[ \t]*[:=]\s*(["'\`])([^"'\`]+)\1`,
    "dm",
  );
const lines = { url: lineOf("SUPABASE_URL"), key: lineOf("SUPABASE_PUBLISHABLE_KEY") };

export type AppOnProject = SupabaseProject & { appPath: string };
export type ClientValues = { [Name in keyof typeof lines]?: string };

/** The values and their places. One in a comment or in a template of several lines does not count. */
function findValues(source: string) {
  const code = source.replace(commentOrString, (text, quote?: string) =>
    !quote || (quote === "`" && text.includes("\n")) ? text.replace(/[^\r\n]/g, " ") : text,
  );
  return Object.entries(lines).flatMap(([name, line]) => {
    const [start, end] = line.exec(code)?.indices?.[2] ?? [];
    return start && end ? { name, value: source.slice(start, end), start, end } : [];
  });
}

const valuesOf = (source: string): ClientValues =>
  Object.fromEntries(findValues(source).map(({ name, value }) => [name, value]));

/** `filepath` is where the file really is, relative to the app. */
export async function readClientFile(
  appPath: string,
): Promise<(ClientValues & { filepath: string }) | undefined> {
  try {
    const { relativePath: filepath } = await locateEntry(appPath, clientFile);
    return { filepath, ...valuesOf((await readProjectText(appPath, filepath)) ?? "") };
  } catch {
    // No client file, or one that leads out of the app.
    return undefined;
  }
}

/** Puts in other values, unless the file no longer has those of `former`. */
export const clientChange =
  (former: ClientValues, next: ClientValues): TextChange =>
  (source) => {
    const present = valuesOf(source);
    if (present.url !== former.url || present.key !== former.key) return source;
    const places = findValues(source).toSorted((a, b) => b.start - a.start);
    return places.reduce((text, { name, value, start, end }) => {
      const changed = next[name as keyof ClientValues] ?? value;
      return text.slice(0, start) + changed + text.slice(end);
    }, source);
  };

/** The client file, if it names another project than this one. A domain of the user's own may be either. */
async function findClientOfOther({ appPath, supabaseProjectId }: AppOnProject) {
  const client = await readClientFile(appPath);
  const id = client?.url && projectIdOfUrl(client.url);
  return id && id !== supabaseProjectId ? { client, id } : undefined;
}

/**
 * Lets the app's pages work with the project that it is being connected to. Until then a copy of an app
 * would go on changing what the customers of the original have there.
 */
export async function pointClientAt(
  project: AppOnProject,
  connectedId: string | null,
): Promise<void> {
  const { appPath, supabaseProjectId: id } = project;
  const client = (await findClientOfOther(project))?.client;
  // A key that comes from elsewhere would not fit the other address.
  const changesClient = client?.key !== undefined;
  const formerId = await findOtherInVariables(project, connectedId);
  if (!changesClient && !formerId) return;
  const [url, key] = [supabaseProjectUrl(id), await getSupabasePublishableKey(project)];
  const changes = formerId ? await variableChanges(appPath, formerId, { id, url, key }) : [];
  if (changesClient) changes.push([client.filepath, clientChange(client, { url, key })]);
  await changeFiles(appPath, changes, "Connected another Supabase project");
}

/** For a version from before the app was connected to its present project. */
export async function describeClientOfOther(project: AppOnProject): Promise<string | null> {
  const id = (await findClientOfOther(project))?.id ?? (await findOtherInVariables(project));
  if (!id) return null;
  return `This version works with the Supabase project ${id}, not with the one that the app is connected to now. What you enter goes there, unless you disconnect the app and connect it again.`;
}
