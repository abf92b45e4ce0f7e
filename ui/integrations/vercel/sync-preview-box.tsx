/*
 * Previews the environment variables that a new Vercel project will get from the database, by name
 * and without values, and says which type of branch they come from. It is read-only: one query
 * feeds the banner, which shows its loading, error or loaded state.
 */
import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Status } from "#ui/kit/status.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** What a new Vercel project receives from the app's Neon database. */
export function VercelSyncPreviewBox({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { data, isLoading, isError } = useQuery({
    queryKey: queryKeys.vercel.syncPreview({ appId }),
    queryFn: () => ipcClient.vercel.getSyncPreview({ appId }),
  });
  // A refetch that fails keeps the former data, so `data` alone does not mean success. The check
  // on `isError` keeps an outdated list from standing beside the error text.
  return (
    <Banner title={t("integrations.vercel.syncPreviewTitle")}>
      {isLoading && <Status variant="busy">{t("integrations.vercel.syncPreviewLoading")}</Status>}
      {isError && t("integrations.vercel.syncPreviewError")}
      {data && !isError && (
        <>
          {t("integrations.vercel.syncPreviewIntro", { branchType: data.branchType })}
          <ul className="my-1 font-mono text-code">
            {data.envKeys.map((key) => (
              <li key={key}>{key}</li>
            ))}
          </ul>
          {data.authActive && (
            <p className="text-small text-2">{t("integrations.vercel.syncPreviewAuthDomain")}</p>
          )}
        </>
      )}
    </Banner>
  );
}
