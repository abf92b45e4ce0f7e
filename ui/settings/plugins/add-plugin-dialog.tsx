import { useEffect, useEffectEvent, useState } from "react";
import { mcpServerOfferSchema } from "#bridge/contracts/mcp.ts";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { Field } from "#ui/kit/field.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useDeepLink } from "#ui/base/services/deep-links.tsx";
import { showError, showInfo, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useMcpCallbackPort } from "./data/queries.ts";
import { useMcpConnectFlows } from "./data/use-connect-flows.ts";
import { useOpenPlugin } from "./data/use-open-plugin.ts";
import { usePluginMutations } from "./data/use-plugin-mutations.ts";
import {
  createInputOf,
  emptyPluginForm,
  findFormProblem,
  formOfOffer,
  type PluginForm,
  usesOAuth,
} from "./plugin-form.ts";
import { KeyringUnavailableWarning, RedirectUri } from "./plugin-parts.tsx";

const transports = [
  { value: "stdio", label: "stdio" },
  { value: "http", label: "http" },
  { value: "sse", label: "sse" },
] as const;

interface AddPluginDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** Keeps what was typed while it is closed. A link that offers a server opens and fills it. */
export function AddPluginDialog({ open, onOpenChange }: AddPluginDialogProps) {
  const [form, setForm] = useState(emptyPluginForm);
  const change = (fields: Partial<PluginForm>) => setForm((current) => ({ ...current, ...fields }));
  const { createServer } = usePluginMutations();
  const { onServerCreated } = useMcpConnectFlows();
  const callbackPort = useMcpCallbackPort();
  const openPlugin = useOpenPlugin();

  const { lastDeepLink, clearLastDeepLink } = useDeepLink();
  const takeOffer = useEffectEvent((payload: unknown) => {
    clearLastDeepLink();
    const offer = mcpServerOfferSchema.safeParse(payload).data;
    if (!offer) return;
    showInfo(`Prefilled ${offer.name} plugin`);
    setForm(formOfOffer(offer));
    onOpenChange(true);
  });
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- the link is an event from outside
    if (lastDeepLink?.type === "add-mcp-server") takeOffer(lastDeepLink.payload);
  }, [lastDeepLink]);

  function submit(): void {
    const problem = findFormProblem(form);
    if (problem) {
      showError(problem);
      return;
    }
    createServer.mutate(createInputOf(form, callbackPort), {
      onSuccess(server) {
        setForm(emptyPluginForm);
        onOpenChange(false);
        openPlugin(server.id);
        if (server.transport === "stdio") showSuccess(`Added "${server.name}"`);
        else void onServerCreated(server);
      },
    });
  }

  return (
    <FormDialog
      open={open}
      onOpenChange={onOpenChange}
      title="Add Plugin"
      description="Connect an MCP server to give the AI new tools."
      submitLabel={createServer.isPending ? "Adding…" : "Add Plugin"}
      canSubmit={form.name.trim() !== ""}
      isSaving={createServer.isPending}
      onSubmit={submit}
    >
      {usesOAuth(form) && form.clientSecret.trim() && <KeyringUnavailableWarning />}
      <div className="grid grid-cols-[2fr_1fr] gap-3">
        <Field label="Name">
          <TextField
            size="lg"
            placeholder="My MCP Server"
            value={form.name}
            onValueChange={(name) => change({ name })}
          />
        </Field>
        <Field label="Transport">
          <Select
            size="lg"
            id="mcp-transport-select"
            data-testid="mcp-transport-select"
            options={transports}
            value={form.transport}
            onValueChange={(transport) => change({ transport })}
          />
        </Field>
      </div>
      {form.transport === "stdio" ? (
        <ProgramFields form={form} change={change} />
      ) : (
        <RemoteFields form={form} change={change} />
      )}
      <Switch
        label="Enabled"
        checked={form.enabled}
        onCheckedChange={(enabled) => change({ enabled })}
      />
    </FormDialog>
  );
}

interface FieldsProps {
  form: PluginForm;
  change: (fields: Partial<PluginForm>) => void;
}

function ProgramFields({ form, change }: FieldsProps) {
  return (
    <>
      <Field label="Command">
        <TextField
          mono
          size="lg"
          placeholder="node"
          value={form.command}
          onValueChange={(command) => change({ command })}
        />
      </Field>
      <Field label="Args">
        <TextField
          mono
          size="lg"
          placeholder="path/to/mcp-server.js --flag"
          value={form.args}
          onValueChange={(args) => change({ args })}
        />
      </Field>
    </>
  );
}

function RemoteFields({ form, change }: FieldsProps) {
  return (
    <>
      <Field label="URL">
        <TextField
          mono
          size="lg"
          placeholder="http://localhost:3000"
          value={form.url}
          onValueChange={(url) => change({ url })}
        />
      </Field>
      {form.transport === "http" && (
        <Switch
          label="Use OAuth"
          description="Required for most remote servers."
          checked={form.useOAuth}
          onCheckedChange={(useOAuth) => change({ useOAuth })}
        />
      )}
      {usesOAuth(form) && (
        <Collapsible
          title="Advanced OAuth options"
          variant="card"
          defaultOpen={Boolean(form.clientId || form.clientSecret || form.scope)}
        >
          <OAuthFields form={form} change={change} />
        </Collapsible>
      )}
    </>
  );
}

function OAuthFields({ form, change }: FieldsProps) {
  return (
    <div className="flex flex-col gap-3">
      <Field
        label="OAuth Client ID"
        description="If the MCP server's setup requires you to register an app, paste the Client ID of your app here. Otherwise leave this blank."
      >
        <TextField
          size="lg"
          placeholder="Pre-registered client ID"
          value={form.clientId}
          onValueChange={(clientId) => change({ clientId })}
        />
      </Field>
      <Field
        label="OAuth Client Secret"
        description="Include this only if the MCP server gave you a secret alongside the Client ID."
      >
        <TextField
          size="lg"
          type="password"
          autoComplete="off"
          placeholder="Pre-registered client secret"
          value={form.clientSecret}
          onValueChange={(clientSecret) => change({ clientSecret })}
        />
      </Field>
      <Field
        label="OAuth Scope"
        description="Permissions to request, space-separated. Leave this blank to use the server's default."
      >
        <TextField size="lg" value={form.scope} onValueChange={(scope) => change({ scope })} />
      </Field>
      <p className="text-small text-2">
        If you include a Client ID, make sure that you register <RedirectUri /> as a redirect URI
        for your MCP server. Your MCP server most likely provides a dashboard where you can do this.
      </p>
    </div>
  );
}
