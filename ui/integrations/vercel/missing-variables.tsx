import type { AppDetails } from "#bridge/contracts/app.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useEnvVars } from "../configure/use-env-vars.ts";

/**
 * Vercel gets these from the link to Neon, with the values of its production; only POSTGRES_URL, which
 * repeats DATABASE_URL, stays here. Asked for it, users would enter the development database.
 */
const fromNeon = ["DATABASE_URL", "POSTGRES_URL", "NEON_AUTH_BASE_URL", "NEON_AUTH_COOKIE_SECRET"];

/** The app's own variables, such as the key of a payment service, stay on this machine. */
export function MissingVariables({ app }: { app: AppDetails }) {
  const { t } = useTranslator("home");
  const { keys = [] } = useEnvVars(app.id);
  const missing = keys.filter(
    (key) =>
      !/^(VELKRIN_STUDIO|MORVINT)_/.test(key) && !(app.neonProjectId && fromNeon.includes(key)),
  );
  if (missing.length === 0) return null;
  return (
    <Banner variant="warn" title={t("integrations.vercel.missingVariables.title")}>
      <ul className="my-1 font-mono text-code">
        {missing.map((key) => (
          <li key={key}>{key}</li>
        ))}
      </ul>
      {t("integrations.vercel.missingVariables.hint")}
    </Banner>
  );
}
