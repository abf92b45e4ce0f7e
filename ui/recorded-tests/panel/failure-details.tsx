/*
 * Shows what is known about a failed test: the error text and, if a path was recorded, the
 * screenshot, which is fetched through the host when the details are mounted. Either part may be
 * missing and is then left out.
 */
import { useQuery } from "@tanstack/react-query";
import type { TestCaseResult } from "#bridge/shared/test-results.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The error box can take the focus, so that a long text can be scrolled with the keyboard.
 */
export function TestFailureDetails({ appId, failure }: { appId: number; failure: TestCaseResult }) {
  const { error, screenshotPath, title } = failure;
  return (
    <div className="flex flex-col gap-2 pt-1 pr-2 pb-2 pl-8">
      {error && (
        <pre
          tabIndex={0}
          className="max-h-md overflow-y-auto rounded-2 border bg-sunken px-2.5 py-2 font-mono text-code wrap-anywhere whitespace-pre-wrap"
        >
          {error}
        </pre>
      )}
      {screenshotPath && <Screenshot appId={appId} path={screenshotPath} title={title} />}
    </div>
  );
}

/**
 * Shows the picture, a loading note or a note that there is none. A failed request and a reply
 * without a data URL end in the same last note.
 */
function Screenshot({ appId, path, title }: { appId: number; path: string; title: string }) {
  const { t } = useTranslator("home");
  // The cached picture is dropped once nothing shows it, so opening the details again reads the
  // file anew.
  const { data, isPending } = useQuery({
    queryKey: queryKeys.tests.screenshot({ appId, filePath: path }),
    queryFn: () => ipcClient.tests.getTestScreenshot({ appId, path }),
    // The next run writes another picture to the same path.
    gcTime: 0,
  });
  return (
    <figure className="flex flex-col items-start gap-1 text-small text-3">
      <figcaption className="font-medium text-2">{t("tests.panel.failureScreenshot")}</figcaption>
      {data?.dataUrl ? (
        <img
          src={data.dataUrl}
          alt={t("tests.panel.failureScreenshot2", { title })}
          className="max-w-full rounded-2 border"
        />
      ) : (
        <p>
          {isPending ? t("tests.panel.loadingScreenshot") : t("tests.panel.screenshotUnavailable")}
        </p>
      )}
    </figure>
  );
}
