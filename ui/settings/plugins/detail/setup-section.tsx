/*
 * Collects the values that a catalog server needs and saves them in one update that also enables
 * it. The typed texts are local state with one key for each input, and `setupPatch` sorts them
 * into headers, variables and OAuth client fields. If the saved server uses OAuth, the sign-in
 * follows at once.
 */
import { useState } from "react";
import type { McpCatalogInput, McpServer, McpServerUpdateInput } from "#bridge/contracts/mcp.ts";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { PageSection } from "#ui/kit/page.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { Plugin } from "../data/plugin.ts";
import { useMcpConnectFlows } from "../data/use-connect-flows.ts";
import { usePluginMutations } from "../data/use-plugin-mutations.ts";
import { KeyringUnavailableWarning, RedirectUri } from "../plugin-parts.tsx";
import { UndecryptableValuesNotice } from "./secrets-section.tsx";

/**
 * For the inputs that carry no label of their own, looked up by their kind.
 */
const oauthLabels = {
  oauthClientId: phrase("settings:plugins.clientId"),
  oauthClientSecret: phrase("settings:plugins.clientSecret"),
};

/**
 * Identifies an input in the state, in the list and in the element id. A header called Key gives
 * `header:Key`, so a variable of the same name stays apart from it; an input without a name is
 * known by its kind alone.
 */
const mcpAuthFieldKey = (input: McpCatalogInput) =>
  "name" in input ? `${input.kind}:${input.name}` : input.kind;

/** Asks for what the server's catalog entry needs, and enables the server with it. */
export function SetupSection({ plugin }: { plugin: Plugin }) {
  const { t } = useTranslator("settings");
  const { server, inputs } = plugin;
  // Only the kinds that are asked for count: unreadable variables do not block a form that wants
  // just a header. Where they do count, no form is offered, since its patch is built on the stored
  // record of that kind.
  const isUnreadable = inputs.some(
    ({ kind }) =>
      (kind === "header" && server.headersUnreadable) || (kind === "env" && server.envUnreadable),
  );
  return (
    <PageSection title={t("plugins.finishSetup")} data-testid="plugin-setup">
      <div className="pt-3">
        {isUnreadable ? <UndecryptableValuesNotice /> : <PluginSetupForm plugin={plugin} />}
      </div>
    </PageSection>
  );
}

function PluginSetupForm({ plugin: { server, inputs } }: { plugin: Plugin }) {
  const { t } = useTranslator("settings");
  // Starts empty even where the server has values, so each input has to be typed before the button
  // is enabled.
  const [texts, setTexts] = useState<Record<string, string>>({});
  const { updateServer } = usePluginMutations();
  const { onConnect } = useMcpConnectFlows();
  // Trimmed, so blanks alone give an empty text, which also keeps the submit button disabled
  // through `inputs.every(textOf)`.
  const textOf = (input: McpCatalogInput) => texts[mcpAuthFieldKey(input)]?.trim() ?? "";

  // Awaited, since the form is gone once the server has its values. A failure has shown its toast.
  async function save(): Promise<void> {
    // Callbacks passed to `mutate` are dropped when the form unmounts, while this promise still
    // settles and lets the sign-in begin.
    const saved = await updateServer
      .mutateAsync(setupPatch(server, inputs, textOf))
      .catch(() => null);
    // Uses the server as saved, because the `server` prop is from before the update; null after a
    // failure ends the flow here.
    if (saved?.oauthEnabled) await onConnect(saved);
  }

  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <KeyringUnavailableWarning />
      {inputs.map((input) => {
        const key = mcpAuthFieldKey(input);
        return (
          <Field key={key} label={"label" in input ? input.label : t(oauthLabels[input.kind])}>
            <TextField
              size="lg"
              id={`setup-${server.id}-${key}`}
              type={input.kind === "oauthClientId" ? "text" : "password"}
              autoComplete="off"
              spellCheck={false}
              value={texts[key] ?? ""}
              onValueChange={(text) => setTexts({ ...texts, [key]: text })}
            />
          </Field>
        );
      })}
      {inputs.some(({ kind }) => kind === "oauthClientId") && (
        <p className="text-small text-2">
          {richText(t("plugins.registerRedirectUri"), {
            uri: <RedirectUri storedPort={server.oauthCallbackPort} />,
          })}
        </p>
      )}
      <Button
        type="submit"
        variant="ink"
        className="self-start"
        disabled={!inputs.every(textOf) || updateServer.isPending}
      >
        {updateServer.isPending ? t("plugins.saving") : t("plugins.saveEnable")}
      </Button>
    </form>
  );
}

/** Keeps the headers and variables that the inputs do not name. */
function setupPatch(
  server: McpServer,
  inputs: McpCatalogInput[],
  textOf: (input: McpCatalogInput) => string,
) {
  const patch: McpServerUpdateInput = { id: server.id, enabled: true };
  // Copies, so that `Object.assign` does not change the server that the queries have cached.
  // Spreading null gives an empty object.
  const [headers, env] = [{ ...server.headersJson }, { ...server.envJson }];
  // Inputs of one kind add to the same object, so two headers both end up in the patch, and a
  // record that no input touches stays out of it. With a stored header A and an input Key with
  // prefix "Bearer ", the text "abc" gives A with its masked value and Key as "Bearer abc".
  for (const input of inputs) {
    const text = textOf(input);
    if (input.kind === "header")
      patch.headersJson = Object.assign(headers, { [input.name]: (input.prefix ?? "") + text });
    else if (input.kind === "env") patch.envJson = Object.assign(env, { [input.name]: text });
    else patch[input.kind] = text;
  }
  return patch;
}
