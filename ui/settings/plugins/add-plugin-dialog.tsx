/*
 * Lets the user add an MCP server by hand or from a deep link. Both ways use the same fields but
 * separate state: typed values live in an atom, an offered server in local state that takes
 * precedence while it exists. Edits, validation and submission work on whichever of the two is
 * current. An offer has one more condition, that its whole text has been read. After a successful
 * creation the current form is cleared, the dialog closes and the new plugin is opened.
 */
import { useAtom } from "jotai";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { secretFieldPrefix } from "#bridge/contracts/chat.ts";
import { mcpServerOfferSchema } from "#bridge/contracts/mcp.ts";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { Field } from "#ui/kit/field.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { useDeepLink } from "#ui/base/services/deep-links.tsx";
import { showError, showInfo, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { revealHidden } from "#ui/shared/user-input/consent-preview.ts";
import { WholeText } from "#ui/shared/user-input/whole-text.tsx";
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
  wholeTextOf,
} from "./plugin-form.ts";
import { KeyringUnavailableWarning, RedirectUri } from "./plugin-parts.tsx";

/**
 * `as const` keeps the values as literal types, so the selected value fits the `transport` of the
 * form.
 */
const transports = [
  { value: "stdio", label: "stdio" },
  { value: "http", label: "http" },
  { value: "sse", label: "sse" },
] as const;

/** A plugin may hold the secret of a client. */
const begunPluginAtom = begunFieldAtom<PluginForm>(`${secretFieldPrefix}plugin`);

interface AddPluginDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** Keeps what was typed while it is closed. A link that offers a server opens and fills it. */
export function AddPluginDialog({ open, onOpenChange }: AddPluginDialogProps) {
  const { t } = useTranslator("settings");
  // Set while the dialog shows a server from a link. It is kept apart from `begun`, so an offer
  // doesn't overwrite what the user had typed.
  const [offer, setOffer] = useState<PluginForm>();
  const [begun, setBegun] = useAtom(begunPluginAtom);
  // The offer comes first, then the typed draft, then the empty form. With a draft "Mine" and an
  // offer "News" the dialog shows "News"; once that is added, "Mine" is back.
  const form = offer ?? begun ?? emptyPluginForm;
  // Writes go to the same place the form was read from. Mixing the two up would copy an offer into
  // the draft, where it would no longer need to be read.
  const setForm = offer ? setOffer : setBegun;
  // Sums up the form as one text. It serves to compare two offers and to tell whether the user has
  // read the present one.
  const whole = wholeTextOf(form);
  // Stores the text that was read, not a flag: when an edit of an offer changes `whole`, the two
  // differ and the new text has to be read before submitting.
  const [readText, setReadText] = useState("");
  // Merges the changed fields into the form and keeps the rest, so a command typed for stdio is
  // still there after switching to http and back.
  const change = (fields: Partial<PluginForm>) => setForm({ ...form, ...fields });
  const { createServer } = usePluginMutations();
  const { onServerCreated } = useMcpConnectFlows();
  const callbackPort = useMcpCallbackPort();
  const openPlugin = useOpenPlugin();
  // Receives the focus when an offer opens the dialog.
  const offeredText = useRef<HTMLDivElement>(null);

  const { lastDeepLink, clearLastDeepLink } = useDeepLink();
  // An effect event sees the current `open` and `whole` without being a dependency. The effect
  // below therefore runs for a new link and not whenever the user types or opens the dialog.
  const takeOffer = useEffectEvent((payload: unknown) => {
    // Clearing comes before any check, so a link that is invalid or refused is used up as well and
    // doesn't come back later.
    clearLastDeepLink();
    // The payload comes from outside as `unknown`. When it doesn't fit the schema, `data` is
    // undefined and the link is dropped without a message.
    const server = mcpServerOfferSchema.safeParse(payload).data;
    if (!server) return;
    // The name goes through `revealHidden` before it reaches the toast or the form, so both show
    // the same text.
    const name = revealHidden(server.name);
    const offered = formOfOffer({ ...server, name });
    // What the user reads or types must not turn into another program before he adds it.
    if (open) {
      if (wholeTextOf(offered) !== whole) showInfo(t("plugins.closeFirst"));
      return;
    }
    // Reached just when the dialog is closed. The new offer replaces an earlier one that was
    // closed without being added.
    showInfo(t("plugins.prefilledPlugin", { name }));
    setOffer(offered);
    onOpenChange(true);
  });
  // Links of other types are left untouched for their own handlers.
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- the link is an event from outside
    if (lastDeepLink?.type === "add-mcp-server") takeOffer(lastDeepLink.payload);
  }, [lastDeepLink]);

  // Stops at the first problem and shows it as a toast; the form stays as it is.
  function submit(): void {
    const problem = findFormProblem(form);
    if (problem) {
      showError(problem);
      return;
    }
    // The callback port goes into the input along with the form.
    createServer.mutate(createInputOf(form, callbackPort), {
      onSuccess(server) {
        // `setForm` clears the one form that was submitted: after an offer the typed draft
        // survives, after a draft the next opening starts empty.
        setForm(undefined);
        onOpenChange(false);
        openPlugin(server.id);
        // A local program is finished at this point and gets its toast. A remote server is handed
        // to the connect flow, which isn't awaited.
        if (server.transport === "stdio") showSuccess(t("plugins.added", { name: server.name }));
        else void onServerCreated(server);
      },
    });
  }

  // Submitting needs a name that isn't blank and, for an offer, `readText` equal to `whole`. A
  // typed form skips the second condition, since the user wrote it himself. `WholeText` has
  // `whole` as its key, so each changed text starts unread. The wrapper around it has `tabIndex`
  // -1 because a plain `div` couldn't take the initial focus otherwise.
  return (
    <FormDialog
      open={open}
      onOpenChange={onOpenChange}
      // The link may come while the user types elsewhere: in a field, his Enter would add the plugin.
      initialFocus={offer && offeredText}
      title={t("plugins.addPlugin")}
      description={t("plugins.connectMcpServerGive")}
      submitLabel={createServer.isPending ? t("plugins.adding") : t("plugins.addPlugin")}
      canSubmit={form.name.trim() !== "" && (!offer || readText === whole)}
      isSaving={createServer.isPending}
      onSubmit={submit}
    >
      {usesOAuth(form) && form.clientSecret.trim() && <KeyringUnavailableWarning />}
      <div className="grid grid-cols-[2fr_1fr] gap-3">
        <Field label={t("plugins.name")}>
          <TextField
            size="lg"
            placeholder={t("plugins.myMcpServer")}
            value={form.name}
            onValueChange={(name) => change({ name })}
          />
        </Field>
        <Field label={t("plugins.transport")}>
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
      {offer && whole && (
        <div ref={offeredText} tabIndex={-1} className="outline-none">
          {form.transport === "stdio" && (
            <div className="mb-1 text-small text-2">{t("plugins.thisWillRun")}</div>
          )}
          <WholeText key={whole} text={whole} onRead={() => setReadText(whole)} />
        </div>
      )}
      <Switch
        label={t("common:enabled")}
        checked={form.enabled}
        onCheckedChange={(enabled) => change({ enabled })}
      />
    </FormDialog>
  );
}

/**
 * The field groups hold no state of their own: they show `form` and report single fields through
 * `change`.
 */
interface FieldsProps {
  form: PluginForm;
  change: (fields: Partial<PluginForm>) => void;
}

/**
 * The fields for stdio. Arguments are one line of text here and remain so in the form;
 * `createInputOf` gets them unsplit.
 */
function ProgramFields({ form, change }: FieldsProps) {
  const { t } = useTranslator("settings");
  return (
    <>
      <Field label={t("plugins.command")}>
        <TextField
          mono
          size="lg"
          placeholder={t("plugins.node")}
          value={form.command}
          onValueChange={(command) => change({ command })}
        />
      </Field>
      <Field label={t("plugins.args")}>
        <TextField
          mono
          size="lg"
          placeholder={t("plugins.pathMcpServerJs")}
          value={form.args}
          onValueChange={(args) => change({ args })}
        />
      </Field>
    </>
  );
}

/**
 * The fields for http and sse. The OAuth switch is offered for http alone, and the advanced
 * options follow `usesOAuth`, the same test that decides about the keyring warning. They start
 * unfolded when the client id, the secret or the scope is already filled, so values that came with
 * the form aren't hidden.
 */
function RemoteFields({ form, change }: FieldsProps) {
  const { t } = useTranslator("settings");
  return (
    <>
      <Field label="URL">
        <TextField
          mono
          size="lg"
          placeholder={t("plugins.httpLocalhost3000")}
          value={form.url}
          onValueChange={(url) => change({ url })}
        />
      </Field>
      {form.transport === "http" && (
        <Switch
          label={t("plugins.useOauth")}
          description={t("plugins.requiredMostRemoteServers")}
          checked={form.useOAuth}
          onCheckedChange={(useOAuth) => change({ useOAuth })}
        />
      )}
      {usesOAuth(form) && (
        <Collapsible
          title={t("plugins.advancedOauthOptions")}
          variant="card"
          defaultOpen={Boolean(form.clientId || form.clientSecret || form.scope)}
        >
          <OAuthFields form={form} change={change} />
        </Collapsible>
      )}
    </>
  );
}

/**
 * These values are for a client registered beforehand, which is why the redirect URI to register
 * is shown below them. The secret is masked and kept out of the browser's autocompletion.
 */
function OAuthFields({ form, change }: FieldsProps) {
  const { t } = useTranslator("settings");
  return (
    <div className="flex flex-col gap-3">
      <Field label={t("plugins.oauthClientId")} description={t("plugins.ifMcpServersSetup")}>
        <TextField
          size="lg"
          placeholder={t("plugins.preRegisteredClientId")}
          value={form.clientId}
          onValueChange={(clientId) => change({ clientId })}
        />
      </Field>
      <Field label={t("plugins.oauthClientSecret")} description={t("plugins.includeOnlyIfMcp")}>
        <TextField
          size="lg"
          type="password"
          autoComplete="off"
          placeholder={t("plugins.preRegisteredClientSecret")}
          value={form.clientSecret}
          onValueChange={(clientSecret) => change({ clientSecret })}
        />
      </Field>
      <Field
        label={t("plugins.oauthScope")}
        description={t("plugins.permissionsRequestSpaceSeparated")}
      >
        <TextField size="lg" value={form.scope} onValueChange={(scope) => change({ scope })} />
      </Field>
      <p className="text-small text-2">
        {richText(t("plugins.registerRedirectUriForClient"), { uri: <RedirectUri /> })}
      </p>
    </div>
  );
}
