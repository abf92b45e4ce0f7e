/*
 * Fills the integrations slot of the navigation's details page with the shown app's integrations.
 */
import { AppIntegrations } from "#ui/integrations/app-integrations.tsx";
import { AppDetailsPage as NavigationPage } from "#ui/navigation/app-details/app-details-page.tsx";

export function AppDetailsPage() {
  return <NavigationPage renderIntegrations={(app) => <AppIntegrations app={app} />} />;
}
