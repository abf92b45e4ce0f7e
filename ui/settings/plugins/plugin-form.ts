import { z } from "zod";
import type { McpServerCreateInput, McpServerOffer, McpTransport } from "#bridge/contracts/mcp.ts";
import { parseJson } from "#bridge/shared/json.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { programLines } from "#ui/shared/user-input/consent-preview.ts";
import { phrase } from "#ui/base/translations/translator.ts";

export const emptyPluginForm = {
  name: "",
  transport: "stdio" as McpTransport,
  command: "",
  args: "",
  url: "",
  enabled: true,
  useOAuth: true,
  clientId: "",
  clientSecret: "",
  scope: "",
};
export type PluginForm = typeof emptyPluginForm;

/** Starts from the empty form: a secret typed for another server must not go to the link's. */
export function formOfOffer({ name, config }: McpServerOffer): PluginForm {
  if (config.type === "http")
    return { ...emptyPluginForm, name, transport: "http", url: config.url };
  const [command = "", ...args] = config.command.trim().split(" ");
  return { ...emptyPluginForm, name, command, args: args.join(" ") };
}

export const usesOAuth = (form: PluginForm) => form.transport === "http" && form.useOAuth;

export function findFormProblem(form: PluginForm): Phrase | null {
  if (form.transport === "stdio")
    return form.command.trim() ? null : phrase("settings:plugins.commandRequiredStdioMcp");
  const text = form.url.trim();
  if (!text) return phrase("settings:plugins.urlRequiredHttpMcp");
  const url = URL.parse(text);
  if (!url) return phrase("settings:plugins.invalidUrl", { text });
  return /^https?:$/.test(url.protocol) ? null : phrase("settings:plugins.urlNeedsHttp");
}

/** Holds only the fields that the form shows for its transport. */
export function createInputOf(
  form: PluginForm,
  callbackPort: number | undefined,
): McpServerCreateInput {
  const common = { name: form.name.trim(), transport: form.transport, enabled: form.enabled };
  if (form.transport === "stdio") return { ...common, ...programOf(form) };
  const oauth = usesOAuth(form) && {
    oauthEnabled: true,
    oauthClientId: form.clientId.trim() || null,
    oauthClientSecret: form.clientSecret.trim() || null,
    oauthScope: form.scope.trim() || null,
    oauthCallbackPort: callbackPort,
  };
  return { ...common, url: form.url.trim(), ...oauth };
}

/** What the form will start or connect to; a field shows only its beginning. */
export function wholeTextOf(form: PluginForm): string {
  if (form.transport !== "stdio") return form.url.trim();
  const { command, args } = programOf(form);
  return programLines([command, ...(args ?? [])]);
}

/** Many paste the whole command. Only the path of a program may have blanks, not its plain name. */
function programOf({ command, args }: PluginForm) {
  const [, name, rest = ""] = /^([^\s\\/"']+)\s+(.+)$/s.exec(command.trim()) ?? [];
  if (!name) return { command: command.trim(), args: parseArgs(args) };
  return { command: name, args: [...(parseArgs(rest) ?? []), ...(parseArgs(args) ?? [])] };
}

/** Words, or a JSON list. Quotes around a word that holds spaces are not a part of it, as in a terminal. */
function parseArgs(typed: string): string[] | null {
  const text = typed.trim();
  const json = text.startsWith("[") ? parseJson(text) : undefined;
  if (json !== undefined) return z.array(z.string()).safeParse(json).data ?? null;
  const words = text.match(/(?<!\S)(?:[^\s"'=]+=)?(["'])(?:(?!\1).)*\1(?!\S)|\S+/g);
  return words?.map((word) => word.replace(/^([^"'=]+=)?(["'])(.*)\2$/, "$1$3")) ?? null;
}
