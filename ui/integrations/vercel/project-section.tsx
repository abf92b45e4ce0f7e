import type { AppDetails } from "#bridge/contracts/app.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { VercelConnectedProject } from "./connected-project.tsx";
import { VercelConnector } from "./connector.tsx";
import { VercelTokenForm } from "./token-form.tsx";

/** From no account to a deployed app: the token, then the project, then its deployments. */
export function VercelProjectSection({ app }: { app: AppDetails }) {
  const { settings } = useSettings();
  if (app.vercelProjectId) return <VercelConnectedProject app={app} />;
  if (!settings) return null;
  return settings.vercelAccessToken ? <VercelConnector app={app} /> : <VercelTokenForm />;
}
