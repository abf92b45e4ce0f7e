/*
 * Shows the environment variables of one database branch in a collapsible list, with a copy button
 * for each and a reveal button for the secret ones. Opening the list enables the query, and its
 * answer is matched against a fixed table of variables that sets their order and marks the
 * secrets. Whether a value is revealed is state of its own row, so remounting the rows is enough
 * to mask them again.
 */
import { useQuery } from "@tanstack/react-query";
import { Check, Copy, Eye, EyeOff } from "lucide-react";
import { useState } from "react";
import type { DatabaseBranchType } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { Field } from "#ui/kit/field.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useCopy } from "#ui/kit/use-copy.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Five minutes, or 300,000 ms. Reopening the list within that time shows the cached values without
 * a new request.
 */
const freshForMs = 5 * 60_000;

/**
 * The const assertion keeps each field as a literal type, so data[field] is checked against the
 * contract of the answer. A variable missing from this table is not shown, even if the host
 * returns it.
 */
const variables = [
  { name: "DATABASE_URL", field: "databaseUrl", isSecret: true },
  { name: "NEON_AUTH_BASE_URL", field: "neonAuthBaseUrl", isSecret: false },
  { name: "NEON_AUTH_COOKIE_SECRET", field: "neonAuthCookieSecret", isSecret: true },
] as const;

/** The variables by which a deployment reaches a branch. They are requested only while it is open. */
export function BranchEnvVarsPanel(branch: { appId: number; branchType: DatabaseBranchType }) {
  const { t } = useTranslator("home");
  // One flag drives both the collapsible and the query, so nothing is fetched before the first
  // opening.
  const [open, setOpen] = useState(false);
  // The same branch object serves as cache key and as request, so production and development
  // values are cached apart. In the list below, a variable with a missing or empty value gets no
  // row.
  const { data, isLoading, error } = useQuery({
    queryKey: queryKeys.neon.branchEnvVars(branch),
    queryFn: () => ipcClient.neon.getBranchEnvVars(branch),
    enabled: open,
    staleTime: freshForMs,
  });
  // The key joins the open state and the branch, as in "true production". A change of either one
  // remounts the rows, so a value revealed for one branch does not carry over to the other.
  return (
    <Collapsible
      title={t("integrations.database.envVars.title")}
      open={open}
      onOpenChange={setOpen}
      variant="card"
    >
      {/* The key masks the revealed values again when the list closes. */}
      <div key={`${open} ${branch.branchType}`} className="flex flex-col gap-3">
        <p className="text-small text-2">{t("integrations.database.envVars.description")}</p>
        {isLoading && <Status variant="busy">{t("integrations.database.envVars.loading")}</Status>}
        {error && <Banner variant="danger">{error.message}</Banner>}
        {variables.map(
          ({ name, field, isSecret }) =>
            data?.[field] && (
              <Variable key={name} name={name} value={data[field]} isSecret={isSecret} />
            ),
        )}
      </div>
    </Collapsible>
  );
}

/**
 * Copying takes the value from the props and not from the field, so a secret can be copied while
 * it is still masked. A variable that is not secret is shown as text from the start and has no
 * reveal button.
 */
function Variable({ name, value, isSecret }: { name: string; value: string; isSecret: boolean }) {
  const { t } = useTranslator("home");
  const [isRevealed, setRevealed] = useState(false);
  const { copied, copy } = useCopy();
  return (
    <Field label={<span className="font-mono text-code">{name}</span>}>
      <TextField
        mono
        readOnly
        size="lg"
        type={isSecret && !isRevealed ? "password" : "text"}
        value={value}
        trailing={
          <>
            {isSecret && (
              <IconButton
                size="sm"
                label={`${isRevealed ? t("integrations.publish.hide") : t("integrations.publish.show")} ${name}`}
                aria-pressed={isRevealed}
                onClick={() => setRevealed(!isRevealed)}
              >
                {isRevealed ? <EyeOff /> : <Eye />}
              </IconButton>
            )}
            <IconButton
              size="sm"
              label={t("integrations.publish.copy", { name })}
              onClick={() => copy(value)}
            >
              {copied ? <Check /> : <Copy />}
            </IconButton>
          </>
        }
      />
    </Field>
  );
}
