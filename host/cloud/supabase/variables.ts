// The variables in which imported apps often name their Supabase project, whatever they call them.
import { inArray } from "drizzle-orm";
import type { EnvVar } from "#bridge/contracts/misc.ts";
import { mapEnvText, parseEnvFile, readVariableFiles } from "#host/apps/env-file.ts";
import { apps, db } from "#host/core/database/index.ts";
import type { SupabaseProject } from "../app-links.ts";
import type { TextChange } from "./change-files.ts";
import { projectIdOfUrl, supabaseProjectUrl } from "./client.ts";

/**
 * Returns the project that the variables name in the place of this one. Several are an arrangement of the
 * user's own, such as one for development and one for production: of these only the one counts with which this
 * app is connected, or another, of which this may be a copy.
 */
export async function findOtherInVariables(
  { appPath, supabaseProjectId }: Pick<SupabaseProject, "supabaseProjectId"> & { appPath: string },
  connectedId?: string | null,
): Promise<string | undefined> {
  const entries = (await readVariableFiles(appPath)).flatMap(({ text }) => parseEnvFile(text));
  const named = [...new Set(entries.flatMap(({ value }) => projectIdOfUrl(value) ?? []))];
  if (named.includes(supabaseProjectId)) return undefined;
  if (connectedId && named.includes(connectedId)) return connectedId;
  const ofApps = db.select().from(apps).where(inArray(apps.supabaseProjectId, named)).all();
  const connected = new Set(ofApps.map((app) => app.supabaseProjectId));
  const [id, ...others] = connected.size > 0 ? named.filter((one) => connected.has(one)) : named;
  return others.length > 0 ? undefined : id;
}

/** That of a project, directly or by its pooler. */
const databaseAddress = /^postgres(?:ql)?:.*(?:@db\.|\/\/\w+\.)([a-z]{20})[.:@]/;

/** A server goes on to change what another project holds. We don't know the password that it would need here. */
export async function describeDatabaseOfOther(
  appPath: string,
  supabaseProjectId: string,
): Promise<string | undefined> {
  const places = (await readVariableFiles(appPath)).flatMap(({ name, text }) =>
    parseEnvFile(text).flatMap(({ key, value }) => {
      const id = databaseAddress.exec(value)?.[1];
      return id && id !== supabaseProjectId ? `${key} in ${name} (${id})` : [];
    }),
  );
  if (places.length === 0) return undefined;
  return `These variables lead to the database of another Supabase project: ${places.join(", ")}. What the app's server saves goes there until you change them.`;
}

const keyName = /^(\w*)SUPABASE\w*(?:ANON|PUBLISHABLE)/i;

const isAddress = ({ key, value }: EnvVar): boolean =>
  projectIdOfUrl(value) !== undefined || (/SUPABASE/i.test(key) && /^https?:/.test(value));

/** The address for which a key is: in its own file if one is there, and rather one with the same kind of name. */
function addressOfKey({ key }: EnvVar, ownFile: readonly EnvVar[], all: readonly EnvVar[]) {
  const start = keyName.exec(key)?.[1];
  if (start === undefined) return undefined;
  const addresses = (ownFile.some(isAddress) ? ownFile : all).filter(isAddress);
  return (addresses.find((one) => one.key.startsWith(`${start}SUPABASE`)) ?? addresses[0])?.value;
}

/** Leads the variables to another project. What belongs to a third one, or to a domain of the user's own, stays. */
export async function variableChanges(
  appPath: string,
  formerId: string,
  next: Record<"id" | "url" | "key", string>,
): Promise<[filepath: string, change: TextChange][]> {
  const files = await readVariableFiles(appPath);
  const all = files.flatMap(({ text }) => parseEnvFile(text));
  const change: TextChange = (text) => {
    const ownFile = parseEnvFile(text);
    const valueOf = (entry: EnvVar) => {
      const address = addressOfKey(entry, ownFile, all);
      if (address && projectIdOfUrl(address) === formerId) return next.key;
      if (entry.value === formerId) return next.id;
      return entry.value.replace(supabaseProjectUrl(formerId), next.url);
    };
    return mapEnvText(text, (entry) => {
      const value = valueOf(entry);
      return value === entry.value ? entry : { ...entry, value };
    });
  };
  return files.flatMap(({ name, text }) => (text ? [[name, change]] : []));
}
