import { Hammer } from "lucide-react";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";

/** A page that does not exist yet: it says what will be there. */
export function comingPage(title: string, description: string) {
  return () => (
    <Page>
      <PageHeader title={title} description={description} />
      <EmptyState icon={<Hammer />} title="Still being built" className="rounded-2 border">
        This page comes with one of the next versions.
      </EmptyState>
    </Page>
  );
}
